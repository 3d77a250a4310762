import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Checkbox, Input, takeFocus } from '../ui/index.ts'

interface EnvironmentChoiceProps {
  /** Those of all entries. */
  known: readonly string[]
  chosen: readonly string[]
  onChange(chosen: readonly string[]): void
}

export function EnvironmentChoice({ known, chosen, onChange }: EnvironmentChoiceProps) {
  const { t } = useTranslation()
  const [offered, setOffered] = useState(() => [...new Set([...known, ...chosen])])
  const [added, setAdded] = useState<string>()
  const add = () => {
    const name = added?.trim() ?? ''
    setAdded(undefined)
    if (name === '') return
    if (!offered.includes(name)) setOffered([...offered, name])
    if (!chosen.includes(name)) onChange([...chosen, name])
  }
  return (
    <fieldset className="flex flex-col items-start gap-1">
      <legend className="mb-1 font-medium">{t('vault.environments')}</legend>
      <div className="flex flex-wrap items-center gap-x-4">
        {offered.map((name) => (
          <Checkbox
            key={name}
            checked={chosen.includes(name)}
            onCheckedChange={(isChosen) =>
              onChange(isChosen ? [...chosen, name] : chosen.filter((one) => one !== name))
            }
          >
            {name}
          </Checkbox>
        ))}
        {added === undefined ? (
          <Button variant="secondary" size="sm" onClick={() => setAdded('')}>
            {t('vault.addEnvironment')}
          </Button>
        ) : (
          <Input
            ref={takeFocus}
            aria-label={t('vault.environment')}
            placeholder={t('vault.environment')}
            maxLength={200}
            value={added}
            className="w-48"
            onChange={(event) => setAdded(event.target.value)}
            onBlur={add}
            onKeyDown={(event) => {
              if (event.key === 'Escape') setAdded(undefined)
              if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
              // It would save the whole form.
              event.preventDefault()
              add()
            }}
          />
        )}
      </div>
      <p className="text-secondary text-pretty text-muted">{t('vault.environmentsHint')}</p>
    </fieldset>
  )
}
