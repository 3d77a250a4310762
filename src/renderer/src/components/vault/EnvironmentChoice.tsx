/*
 * Lets a person tick the environments of a vault entry and add new ones by name. The choice itself
 * belongs to the parent and comes back through `chosen`, while the list on offer and the name
 * being typed are local state. `added` decides what stands at the end of the row: undefined shows
 * the button, any string, even an empty one, shows the field.
 */
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Checkbox, Input, takeFocus } from '../ui/index.ts'

interface EnvironmentChoiceProps {
  /** The environments of all entries. */
  known: readonly string[]
  /**
   * May hold names that `known` lacks.
   */
  chosen: readonly string[]
  /**
   * Gets the whole new list, not just the name that changed.
   */
  onChange(chosen: readonly string[]): void
}

export function EnvironmentChoice({ known, chosen, onChange }: EnvironmentChoiceProps) {
  const { t } = useTranslation()
  // Computed once, at the first render, so a name stays on offer after it is unticked. Known dev
  // and prod with chosen prod and test give dev, prod, test.
  const [offered, setOffered] = useState(() => [...new Set([...known, ...chosen])])
  const [added, setAdded] = useState<string>()
  /** The keys that end the adding also take the field away. */
  const [hasEndedByKey, setEndedByKey] = useState(false)
  // Runs on Enter and when the field loses focus. The field closes in either case, and a blank
  // name adds nothing.
  const add = () => {
    const name = added?.trim() ?? ''
    setAdded(undefined)
    if (name === '') return
    // A name that is already on offer is only ticked. A second one would give two checkboxes the
    // same key.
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
          <Button
            ref={hasEndedByKey ? takeFocus : undefined}
            variant="secondary"
            size="sm"
            onClick={() => {
              // Forgets how the last adding ended. If the person then leaves the field by clicking
              // elsewhere, the button doesn't pull the focus back.
              setEndedByKey(false)
              setAdded('')
            }}
          >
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
              // While an input method is composing, Enter and Escape belong to it and must not end
              // the adding.
              if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
              // Enter would save the whole form.
              event.preventDefault()
              // The focused field is about to vanish, so the button that replaces it takes the
              // focus, and people on the keyboard keep their place.
              setEndedByKey(true)
              if (event.key === 'Enter') add()
              else setAdded(undefined)
            }}
          />
        )}
      </div>
      <p className="text-secondary text-pretty text-muted">{t('vault.environmentsHint')}</p>
    </fieldset>
  )
}
