import { formatError } from '@loomdesk/engine-shared/browser'
import type { McpServerEntry } from '@loomdesk/ipc/areas/mcp'
import { Trash2 } from 'lucide-react'
import { type SubmitEvent, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { SubPage } from '../settings/SubPage.tsx'
import { Button, ConfirmModal, Field, Icon, InlineError, Input, SegmentedControl, Switch } from '../ui/index.ts'
import { McpArgumentsEditor } from './McpArgumentsEditor.tsx'
import { findProblem, type McpFields, readFields, toEntry } from './mcpFields.ts'

interface McpServerPageProps {
  /** Missing for a new one. */
  server?: McpServerEntry
  /** What has been changed and not saved. */
  fields: McpFields
  otherNames: readonly string[]
  onChange(fields: McpFields): void
  onSave(server: McpServerEntry): Promise<void>
  onRemove(): Promise<void>
  onBack(): void
}

/** One server, or one to be. */
export function McpServerPage(props: McpServerPageProps) {
  const { server, fields, otherNames, onChange, onSave, onRemove, onBack } = props
  const { t } = useTranslation()
  const [asked, setAsked] = useState<'leave' | 'remove'>()
  const [isChecked, setChecked] = useState(false)
  const [error, setError] = useState<string>()
  const isChanged = JSON.stringify(fields) !== JSON.stringify(readFields(server))
  const problem = isChecked ? findProblem(fields, otherNames) : undefined

  const change = (part: Partial<McpFields>) => onChange({ ...fields, ...part })
  const run = async (work: () => Promise<void>) => {
    setError(undefined)
    try {
      await work()
    } catch (failure) {
      setError(formatError(failure))
    }
  }
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    setChecked(true)
    if (!findProblem(fields, otherNames)) void run(() => onSave(toEntry(fields)))
  }
  const inputOf = (field: 'command' | 'name' | 'url') => ({
    name: field,
    value: fields[field],
    autoComplete: 'off',
    spellCheck: false,
    onChange: (event: { target: { value: string } }) => change({ [field]: event.target.value }),
  })
  const errorOf = (field: string) =>
    problem?.field === field ? t(problem.text, { name: fields.name.trim() }) : undefined
  return (
    <SubPage
      title={server?.name ?? t('mcp.add')}
      back={t('mcp.title')}
      onBack={() => (isChanged ? setAsked('leave') : onBack())}
      action={
        server && (
          <Button variant="ghost" onClick={() => setAsked('remove')}>
            <Icon icon={Trash2} />
            {t('mcp.remove')}
          </Button>
        )
      }
    >
      <form noValidate autoComplete="off" onSubmit={submit} className="flex flex-col gap-4">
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
              <Input className="font-mono" {...inputOf('command')} />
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
        {error && <InlineError>{error}</InlineError>}
        <div className="flex items-center gap-3">
          <Button type="submit" variant={isChanged ? 'primary' : 'secondary'}>
            {t('common.save')}
          </Button>
          {isChanged && <span className="text-muted">{t('mcp.unsaved')}</span>}
        </div>
      </form>
      <ConfirmModal
        open={asked === 'leave'}
        onOpenChange={() => setAsked(undefined)}
        title={t('mcp.leaveTitle')}
        description={t('mcp.leaveHint')}
        confirmLabel={t('mcp.leave')}
        cancelLabel={t('common.cancel')}
        onConfirm={onBack}
      />
      <ConfirmModal
        open={asked === 'remove'}
        onOpenChange={() => setAsked(undefined)}
        destructive
        title={t('mcp.removeTitle', { name: server?.name })}
        description={t('mcp.removeHint')}
        confirmLabel={t('mcp.remove')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => void run(onRemove)}
      />
    </SubPage>
  )
}
