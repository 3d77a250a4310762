/*
 * Shows what a page or a server asks as a small dialog above the page. PageQuestion and
 * SignInQuestion each hold what is typed and turn the two buttons into one answer callback. Both
 * leave the layout, the focus and the submitting to Question.
 */
import type { PageDialog } from '@loomdesk/ipc/areas/browser'
import { type ReactNode, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Field, Input } from '../ui/index.ts'
import { leadToAnswer } from './focusBrowser.ts'

interface PageQuestionProps {
  dialog: PageDialog
  /** Whose page it is, for example "example.com". */
  host: string
  /**
   * The text comes along when a prompt is accepted, and may be empty. Other kinds of dialog, and a
   * refusal, leave it out.
   */
  onAnswer(accept: boolean, text?: string): void
}

/** What a page says or asks. It stands still until the person answers, and the rest of the window does not. */
export function PageQuestion({ dialog: { type, message, defaultPrompt }, host, onAnswer }: PageQuestionProps) {
  const { t } = useTranslation()
  // The default is read on the first render alone, so another dialog needs a fresh mount to start
  // with its own text.
  const [text, setText] = useState(defaultPrompt)
  // Leaving a page is asked in the app's own words, and the dialog's message is not shown. The
  // host still serves as the label.
  const isLeaving = type === 'beforeunload'
  return (
    <Question
      label={host}
      title={isLeaving ? t('browser.leave') : host}
      text={isLeaving ? t('browser.leaveText') : message}
      onAccept={() => onAnswer(true, type === 'prompt' ? text : undefined)}
      onCancel={type === 'alert' ? undefined : () => onAnswer(false)}
    >
      {type === 'prompt' && (
        <Input aria-label={t('browser.answer')} value={text} onChange={(event) => setText(event.target.value)} />
      )}
    </Question>
  )
}

interface SignInQuestionProps {
  /** Who gets the name and the password, for example "https://example.com". */
  origin: string
  /**
   * Cancelling answers with nothing at all, whereas accepting with empty fields still gives an
   * object with two empty strings.
   */
  onAnswer(credentials?: { name: string; password: string }): void
}

/** A server or a proxy shows nothing more until the person has signed in. */
export function SignInQuestion({ origin, onAnswer }: SignInQuestionProps) {
  const { t } = useTranslation()
  const [name, setName] = useState('')
  const [password, setPassword] = useState('')
  return (
    <Question
      label={t('browser.signIn')}
      title={t('browser.signIn')}
      text={t('browser.signInText', { origin })}
      onAccept={() => onAnswer({ name, password })}
      onCancel={() => onAnswer()}
    >
      <Field label={t('browser.userName')}>
        <Input autoComplete="off" value={name} onChange={(event) => setName(event.target.value)} />
      </Field>
      <Field label={t('browser.password')}>
        <Input
          type="password"
          autoComplete="off"
          value={password}
          onChange={(event) => setPassword(event.target.value)}
        />
      </Field>
    </Question>
  )
}

interface QuestionProps {
  label: string
  title: string
  text: string
  /** What the person fills in. */
  children: ReactNode
  onAccept(): void
  /**
   * Left out where there is nothing to refuse, as with an alert. The cancel button is then not
   * drawn.
   */
  onCancel?: () => void
}

/**
 * The ref callback moves the focus into the form as it mounts, and the function it returns gives
 * the focus back on unmount. It is defined at module level, so React does not run it again while
 * the person types.
 */
function Question({ label, title, text, children, onAccept, onCancel }: QuestionProps) {
  const { t } = useTranslation()
  return (
    <div
      role="alertdialog"
      aria-label={label}
      aria-describedby="page-question"
      className="absolute top-2 left-1/2 z-10 w-[min(400px,calc(100%-16px))] -translate-x-1/2 rounded-dialog border border-border bg-raised p-4 shadow-float"
    >
      <form
        ref={leadToAnswer}
        className="flex flex-col gap-3"
        onSubmit={(event) => {
          // The browser would otherwise submit the form itself and load a new document in the
          // window. Enter in a field takes this path too, like the OK button.
          event.preventDefault()
          onAccept()
        }}
      >
        <p className="font-semibold">{title}</p>
        <p id="page-question" className="max-h-60 overflow-y-auto break-words whitespace-pre-wrap">
          {text}
        </p>
        {children}
        <div className="flex justify-end gap-2">
          {onCancel && (
            <Button variant="secondary" onClick={onCancel}>
              {t('browser.cancel')}
            </Button>
          )}
          <Button type="submit">{t('browser.ok')}</Button>
        </div>
      </form>
    </div>
  )
}
