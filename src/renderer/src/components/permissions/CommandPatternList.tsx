/*
 * Edits the list of command rules stored under one setting, either the allowed or the forbidden
 * ones. The text being typed is a draft kept under the same `configKey`, so the two lists do not
 * share it.
 */
import { X } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { useConfigValue, useDraft } from '../../store/index.ts'
import { cn, Field, IconButton, Input } from '../ui/index.ts'
import { useFocusBeside } from './useFocusBeside.ts'

interface CommandPatternListProps {
  configKey: 'permissions.bashAllow' | 'permissions.bashDeny'
  title: string
  hint: string
  /** The commands are forbidden. */
  danger?: boolean
}

/**
 * One array for all renders, so an unset setting does not yield a new list each time.
 */
const none: string[] = []

/** The command rules that one setting holds. */
export function CommandPatternList({ configKey, title, hint, danger = false }: CommandPatternListProps) {
  const { t } = useTranslation()
  const [rules, setRules] = useConfigValue(configKey, none)
  const { value: text, write, end } = useDraft(configKey, '')
  const leave = useFocusBeside()
  const add = () => {
    const rule = text.trim()
    // An empty or known rule changes nothing and leaves the text in the field. Rules also serve as
    // keys of their rows, so they must be unique.
    if (!rule || rules.includes(rule)) return
    setRules((stored) => [...stored, rule])
    end()
  }
  return (
    <form
      onSubmit={(event) => {
        // Enter in the field submits the form, and without this the browser would load the page
        // anew.
        event.preventDefault()
        add()
      }}
    >
      <Field label={title} hint={hint}>
        <Input placeholder={t('permissions.addCommand')} value={text} onChange={({ target }) => write(target.value)} />
      </Field>
      {rules.length > 0 && (
        <ul aria-label={title} className="mt-2">
          {rules.map((rule) => (
            <li key={rule} className="flex items-center justify-between gap-2">
              <code className={cn('min-w-0 font-mono text-code wrap-anywhere', danger && 'text-error')}>{rule}</code>
              <IconButton
                icon={X}
                label={t('permissions.removeCommand', { rule })}
                onClick={(event) => {
                  // Before the change, while the row is still there.
                  leave(event)
                  setRules((stored) => stored.filter((other) => other !== rule))
                }}
              />
            </li>
          ))}
        </ul>
      )}
    </form>
  )
}
