/*
 * Switches between the list of servers and the page of one server, depending on whether a draft is
 * open. The draft is kept outside the component together with the fields as they were first read,
 * so edits survive when the section is left and can be compared later. Saving and removing both
 * build a complete new list, and the draft is cleared once that list has been saved.
 */
import type { McpServerEntry } from '@loomdesk/ipc/areas/mcp'
import { useEffect } from 'react'
import { Store, useStore } from '../../store/index.ts'
import { InlineError, Skeleton } from '../ui/index.ts'
import { type McpFields, readFields } from './mcpFields.ts'
import { McpServerList } from './McpServerList.tsx'
import { McpServerPage } from './McpServerPage.tsx'
import { mcpServers, mcpStatuses, saveServers } from './mcpServers.ts'

/** The server that is open, if one is. What people have typed outlives the section, so that nobody loses it. */
const draft = new Store<{ name?: string; read: McpFields; fields: McpFields } | undefined>(undefined)

/** Where people add the servers whose tools agents may use. */
export function McpSection() {
  const { value, error } = useStore(mcpServers)
  const statuses = useStore(mcpStatuses, (reading) => reading.value) ?? []
  const opened = useStore(draft)
  // The function is returned as the effect's cleanup, so it runs when the section goes away and
  // not when it appears.
  useEffect(() => closeUnchanged, [])
  if (error !== null) return <InlineError onRetry={mcpServers.reload}>{error}</InlineError>
  if (!value) return <Skeleton className="h-40" />
  const { servers } = value
  if (!opened) {
    return (
      <McpServerList
        {...value}
        statuses={statuses}
        onChange={mcpStatuses.reload}
        onOpen={(server) => {
          const fields = readFields(server)
          draft.set({ name: server?.name, read: fields, fields })
        }}
      />
    )
  }
  // Undefined for a new server, whose draft has no name. Saving then appends the entry instead of
  // replacing one.
  const server = servers.find(({ name }) => name === opened.name)
  const store = async (changed: McpServerEntry[]) => {
    // The list as it was read goes along with the changed one. If saving fails, the draft is not
    // cleared and the page stays open with what was typed.
    await saveServers(servers, changed)
    draft.set(undefined)
  }
  const others = servers.filter((other) => other !== server)
  return (
    <McpServerPage
      server={server}
      fields={opened.fields}
      failure={
        server && !server.disabled ? statuses.find(({ serverName }) => serverName === server.name)?.problem : undefined
      }
      otherNames={server ? [] : others.map(({ name }) => name)}
      onChange={(fields) => draft.set({ ...opened, fields })}
      onSave={(entry) =>
        store(server ? servers.map((other) => (other === server ? entry : other)) : [...servers, entry])
      }
      onRemove={() => store(others)}
      onBack={() => draft.set(undefined)}
    />
  )
}

function closeUnchanged(): void {
  const opened = draft.getState()
  // Compares by content, so an edit that was undone counts as unchanged and the list shows next
  // time. With no draft, both sides are undefined and clearing changes nothing.
  if (JSON.stringify(opened?.fields) === JSON.stringify(opened?.read)) draft.set(undefined)
}
