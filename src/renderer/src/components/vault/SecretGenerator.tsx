/*
 * Turns a set of password rules that the person can edit into a drawn secret and hands it to the
 * parent through `onGenerate`. The rules live in one state object, which the three name lists
 * below index both to render the fields and to gather the input for `generateSecret`. Nothing is
 * drawn while the rules are edited, only on a click of the button. A secret is not kept here: the
 * parent decides where it goes and which buttons stand beside this one.
 */
import { formatError } from '@loomdesk/engine-shared/browser'
import { ChevronRight } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { DEFAULT_PASSWORD_SYMBOLS, generateSecret } from '../../../../shared/secrets/passwordGenerator.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Checkbox, Field, Icon, InlineError, Input } from '../ui/index.ts'

/**
 * Each name is a key of `usual` and also the end of a translation key, such as
 * `vault.generator.minLower`. A new rule therefore needs a start value and a text as well as its
 * name here. The list that it joins decides which kind of field it gets.
 */
const NUMBERS = ['length', 'minLower', 'minUpper', 'minDigits', 'minSymbols', 'maxRepeat'] as const
const TEXTS = ['symbols', 'exclude'] as const
const SWITCHES = ['noSymbols', 'avoidAmbiguous', 'startWithLetter'] as const

/**
 * Numbers are kept as text, so that a field can be empty while the person types. They become
 * numbers only in `generate`.
 */
const usual = {
  length: '24',
  minLower: '1',
  minUpper: '1',
  minDigits: '1',
  minSymbols: '1',
  maxRepeat: '2',
  symbols: DEFAULT_PASSWORD_SYMBOLS,
  exclude: '',
  noSymbols: false,
  avoidAmbiguous: false,
  startWithLetter: false,
}

interface SecretGeneratorProps {
  onGenerate(secret: string): void
  /** Buttons beside its own. */
  children: ReactNode
}

/** Draws secrets as a website wants them. */
export function SecretGenerator({ onGenerate, children }: SecretGeneratorProps) {
  const { t } = useTranslation()
  const [rules, setRules] = useState(usual)
  const [error, setError] = useState<string>()
  const generate = () => {
    // Clears the reason of the last attempt, so that it does not stay beside a secret that was
    // then drawn.
    setError(undefined)
    const { noSymbols, symbols, exclude, avoidAmbiguous, startWithLetter } = rules
    // An empty field stands for the usual rule.
    const numbers = NUMBERS.flatMap((rule) => (rules[rule] === '' ? [] : [[rule, Number(rules[rule])]]))
    // The order of the spreads matters: with `noSymbols` on, `minSymbols: 0` comes after the typed
    // numbers and replaces a typed 1, which an empty set of symbols could not meet. When
    // `generateSecret` throws, `onGenerate` is not called and the parent keeps the value that it
    // had.
    try {
      onGenerate(
        generateSecret({
          ...Object.fromEntries(numbers),
          symbols: noSymbols ? '' : symbols,
          ...(noSymbols && { minSymbols: 0 }),
          exclude,
          avoidAmbiguous,
          startWithLetter,
        }),
      )
    } catch (failure) {
      setError(t('vault.generator.impossible', { reason: formatError(failure) }))
    }
  }
  return (
    <>
      <div className="flex flex-wrap gap-2">
        {children}
        <Button variant="secondary" size="sm" onClick={generate}>
          {t('vault.generate')}
        </Button>
      </div>
      {error !== undefined && <InlineError>{error}</InlineError>}
      <details className="group/rules">
        <summary className="focus-ring flex min-h-control cursor-default list-none items-center gap-1 self-start rounded-control text-muted transition-colors hover:text-fg">
          <Icon icon={ChevronRight} size="sm" className="transition-transform group-open/rules:rotate-90" />
          {t('vault.generator.rules')}
        </summary>
        <div className="grid items-end gap-3 pt-2 @md:grid-cols-2">
          {NUMBERS.map((rule) => (
            <Field key={rule} label={t(`vault.generator.${rule}`)}>
              <Input
                type="number"
                min={rule === 'length' ? 8 : 0}
                value={rules[rule]}
                onChange={(event) => setRules({ ...rules, [rule]: event.target.value })}
              />
            </Field>
          ))}
          {TEXTS.map((rule) => (
            <Field key={rule} label={t(`vault.generator.${rule}`)}>
              <Input
                autoComplete="off"
                spellCheck={false}
                value={rules[rule]}
                className="font-mono"
                onChange={(event) => setRules({ ...rules, [rule]: event.target.value })}
              />
            </Field>
          ))}
          {SWITCHES.map((rule) => (
            <Checkbox key={rule} checked={rules[rule]} onCheckedChange={(isOn) => setRules({ ...rules, [rule]: isOn })}>
              {t(`vault.generator.${rule}`)}
            </Checkbox>
          ))}
        </div>
      </details>
    </>
  )
}
