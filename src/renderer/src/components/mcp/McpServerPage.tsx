/*
 * Edits one server, stored or new, as a set of fields that the owner holds. Changes go up as
 * complete field sets and come back as props; only the removal question and whether a save has
 * been tried are kept here. Saving checks the fields, turns them into an entry and hands it to the
 * owner, which stores it. A stored server shows its name as the title and cannot be renamed here,
 * so the name field appears for new ones alone.
 */
import type { McpServerEntry, McpServerProblem } from '@loomdesk/ipc/areas/mcp'
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { EditorPage } from '../ui/EditorPage.tsx'
import { Button, ConfirmModal, Field, Icon, InlineError, Input, SegmentedControl, Switch } from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { McpArgumentsEditor } from './McpArgumentsEditor.tsx'
import { findProblem, type McpFields, readFields, takeCommandApart, toEntry } from './mcpFields.ts'

interface McpServerPageProps {
  /** Missing for a new one. */
  server?: McpServerEntry
  /** What has been changed and not saved. */
  fields: McpFields
  /** The names of the other servers, which this one must not have. */
  otherNames: readonly string[]
  /** Why agents cannot use it as it was saved. */
  failure?: McpServerProblem
  /**
   * Gets the complete set of fields, not just the changed one.
   */
  onChange(fields: McpFields): void
  onSave(server: McpServerEntry): Promise<void>
  onRemove(): Promise<void>
  onBack(): void
}

/** One server, or one to be. */
export function McpServerPage(props: McpServerPageProps) {
  const { server, fields, otherNames, failure, onChange, onSave, onRemove, onBack } = props
  const { t } = useTranslation()
  const [isRemoving, setRemoving] = useState(false)
  const [isChecked, setChecked] = useState(false)
  // Nothing is reported until the first attempt to save. From then on the check runs on each
  // render, so a message changes or goes away while people type.
  const problem = isChecked ? findProblem(fields, otherNames) : undefined

  // Worked out from the stored server, not from the draft. It is what the fields are compared with
  // to see whether there is something to save.
  const read = readFields(server)
  // Fields that are not in use are kept: changing from a program to an address and back leaves the
  // command and its arguments as they were.
  const change = (part: Partial<McpFields>) => onChange({ ...fields, ...part })
  const save = async () => {
    setChecked(true)
    // Checks again instead of using problem, which in this render is still undefined on the first
    // attempt. With a problem found, the save ends without calling the owner.
    if (findProblem(fields, otherNames)) return
    // A program that is stored may have blanks in its name.
    await onSave(toEntry(fields.command === read.command ? fields : takeCommandApart(fields)))
  }
  // Shared by the name, command and URL inputs. The command input overrides onChange after
  // spreading this, so the order of those props matters.
  const inputOf = (field: 'command' | 'name' | 'url') => ({
    name: field,
    value: fields[field],
    autoComplete: 'off',
    spellCheck: false,
    onChange: (event: { target: { value: string } }) => change({ [field]: event.target.value }),
  })
  // The check yields one problem at a time, so at most one field has a message. A wrong address is
  // not mentioned while the name is still taken.
  const errorOf = (field: string) => (problem?.field === field ? t(problem.text, problem) : undefined)
  return (
    <EditorPage
      title={server?.name ?? t('mcp.add')}
      back={t('mcp.title')}
      isChanged={JSON.stringify(fields) !== JSON.stringify(read)}
      onSave={save}
      onBack={onBack}
      action={
        server && (
          <Button variant="ghost" onClick={() => setRemoving(true)}>
            <Icon icon={Trash2} />
            {t('mcp.remove')}
          </Button>
        )
      }
    >
      {failure && (
        <InlineError className="max-h-48 overflow-y-auto whitespace-pre-wrap">
          {t(`mcp.problem.${failure.kind}`, failure)}
        </InlineError>
      )}
      {!server && (
        <Field label={t('mcp.name')} hint={t('mcp.nameHint')} error={errorOf('name')}>
          <Input data-autofocus="" maxLength={200} {...inputOf('name')} />
        </Field>
      )}
      <SegmentedControl
        label={t('mcp.reach')}
        options={(['stdio', 'http', 'sse'] as const).map((value) => ({ value, label: t(`mcp.${value}`) }))}
        value={fields.transport}
        onValueChange={(transport) => change({ transport })}
        className="self-start"
      />
      {fields.transport === 'stdio' ? (
        <>
          <Field label={t('mcp.command')} hint={t('mcp.commandHint')} error={errorOf('command')}>
            <Input
              className="font-mono"
              {...inputOf('command')}
              onChange={({ target: { value: command }, nativeEvent }) => {
                // A pasted command line is taken apart at once, so that its arguments appear in
                // their own rows. Typed text stays whole until it is saved. Not every native event
                // has inputType, hence the test for it first.
                const isPasted = 'inputType' in nativeEvent && nativeEvent.inputType === 'insertFromPaste'
                onChange(isPasted ? takeCommandApart({ ...fields, command }) : { ...fields, command })
              }}
            />
          </Field>
          <McpArgumentsEditor args={fields.args} onChange={(args) => change({ args })} />
        </>
      ) : (
        <Field label={t('mcp.url')} error={errorOf('url')}>
          <Input type="url" inputMode="url" placeholder="https://example.com/mcp" {...inputOf('url')} />
        </Field>
      )}
      <label className="flex min-h-control items-center gap-2">
        <Switch checked={fields.isEnabled} onCheckedChange={(isEnabled) => change({ isEnabled })} />
        {t('mcp.enabled')}
      </label>
      <ConfirmModal
        open={isRemoving}
        onOpenChange={setRemoving}
        destructive
        title={t('mcp.removeTitle', { name: server?.name })}
        description={t('mcp.removeHint')}
        confirmLabel={t('mcp.remove')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => void tellFailure(onRemove(), t('mcp.notRemoved'))}
      />
    </EditorPage>
  )
}
