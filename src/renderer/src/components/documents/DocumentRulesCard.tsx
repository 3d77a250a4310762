/*
 * Lists the rules kept in the configuration and lets the person add or remove them. The list is
 * stored at once on each change, while the text being typed stays local until it is added.
 */
import { X } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useConfigValue } from '../../store/index.ts'
import { Button, Field, IconButton, Input } from '../ui/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'

/** What agents are told about the documents of every project. */
export function DocumentRulesCard() {
  const { t } = useTranslation()
  const [rules, setRules] = useConfigValue('documents.rules', [])
  const [text, setText] = useState('')
  // Trims the text and ignores it when nothing is left, because the form's handler calls this
  // without a check of its own. The field is cleared for the next rule.
  const add = () => {
    const rule = text.trim()
    if (!rule) return
    // Builds on the current list, not on the one from this render, so two quick changes do not
    // undo each other. Removal works the same way and goes by position: taking out index 2 of "a,
    // b, a" leaves the first "a" in place.
    setRules((current) => [...current, rule])
    setText('')
  }
  return (
    <SectionCard title={t('documents.rules')}>
      <p className="text-pretty text-muted">{t('documents.rulesHint')}</p>
      {rules.length > 0 && (
        <ul className="flex flex-col gap-1">
          {rules.map((rule, index) => (
            // oxlint-disable-next-line react/no-array-index-key -- the same rule can be there twice
            <li key={index} className="flex items-start gap-2">
              <code className="min-w-0 flex-1 py-1 text-code wrap-anywhere">{rule}</code>
              <IconButton
                icon={X}
                label={t('documents.removeRule')}
                onClick={() => setRules((current) => current.toSpliced(index, 1))}
              />
            </li>
          ))}
        </ul>
      )}
      <form
        className="flex items-end gap-2"
        onSubmit={(event) => {
          // Keeps the browser from submitting the form and reloading the window.
          event.preventDefault()
          add()
        }}
      >
        <Field label={t('documents.rule')} className="min-w-0 flex-1">
          <Input
            placeholder={t('documents.rulePlaceholder')}
            value={text}
            onChange={(event) => setText(event.target.value)}
          />
        </Field>
        <Button type="submit" variant="secondary" disabled={text.trim() === ''}>
          {t('documents.addRule')}
        </Button>
      </form>
    </SectionCard>
  )
}
