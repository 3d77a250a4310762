import type { McpServerEntry } from '@loomdesk/ipc/areas/mcp'

/** A server as its form holds it. What does not belong to its kind is kept until it is saved. */
export interface McpFields {
  name: string
  transport: McpServerEntry['transport']
  command: string
  args: readonly string[]
  url: string
  isEnabled: boolean
}

export type McpFieldProblem = {
  field: 'command' | 'name' | 'url'
  text: `mcp.${'commandMissing' | 'duplicate' | 'nameMissing' | 'urlInvalid'}`
  /** The name of the other server. */
  name?: string
}

export function readFields(server?: McpServerEntry): McpFields {
  const isProgram = server?.transport === 'stdio'
  return {
    name: server?.name ?? '',
    transport: server?.transport ?? 'stdio',
    command: isProgram ? server.command : '',
    args: isProgram ? server.args : [],
    url: server && !isProgram ? server.url : '',
    isEnabled: !server?.disabled,
  }
}

export function toEntry({ name, transport, command, args, url, isEnabled }: McpFields): McpServerEntry {
  const common = { name: name.trim(), disabled: !isEnabled }
  if (transport !== 'stdio') return { ...common, transport, url: url.trim() }
  return { ...common, transport, command: command.trim(), args: [...args] }
}

/**
 * Takes a whole command apart that stands in place of the program, as instructions give it: `node "my server.mjs"`. A path
 * may have blanks itself, and stays.
 */
export function takeCommandApart(fields: McpFields): McpFields {
  const [program = '', ...args] = fields.command.match(/(?:[^\s"']|"[^"]*"|'[^']*'|["'])+/g) ?? []
  if (args.length === 0 || !/^[\w.+-]+$/.test(program)) return fields
  const unquoted = args.map((arg) => arg.replaceAll(/"([^"]*)"|'([^']*)'/g, '$1$2'))
  return { ...fields, command: program, args: [...unquoted, ...fields.args] }
}

export function findProblem(fields: McpFields, otherNames: readonly string[]): McpFieldProblem | undefined {
  const { name, transport, command, url } = fields
  if (name.trim() === '') return { field: 'name', text: 'mcp.nameMissing' }
  // Agents call tools by their server's name, and models are careless with letter case.
  const other = otherNames.find((known) => known.toLowerCase() === name.trim().toLowerCase())
  if (other !== undefined) return { field: 'name', text: 'mcp.duplicate', name: other }
  if (transport === 'stdio') return command.trim() === '' ? { field: 'command', text: 'mcp.commandMissing' } : undefined
  return /^https?:$/.test(URL.parse(url.trim())?.protocol ?? '') ? undefined : { field: 'url', text: 'mcp.urlInvalid' }
}
