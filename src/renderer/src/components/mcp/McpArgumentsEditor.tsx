/*
 * Edits a list of program arguments with one text area per argument. The component holds no copy
 * of the list: each edit hands a new array to the owner, and the rows follow from the args that
 * come back.
 */
import { Plus, X } from 'lucide-react'
import { useRef } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Icon, IconButton, Textarea } from '../ui/index.ts'

interface McpArgumentsEditorProps {
  args: readonly string[]
  onChange(next: string[]): void
}

/** The arguments of a program, one a line. Each is passed on as it stands, with its spaces. */
export function McpArgumentsEditor({ args, onChange }: McpArgumentsEditorProps) {
  const { t } = useTranslation()
  const editor = useRef<HTMLFieldSetElement>(null)
  // The new row must be in the document before it can get the focus, so flushSync makes React
  // render the change at once. Without it, the query could miss the new text area. The index works
  // for both because the text areas stand in the order of the arguments.
  const add = (index: number) => {
    flushSync(() => onChange(args.toSpliced(index, 0, '')))
    editor.current?.querySelectorAll('textarea')[index]?.focus()
  }
  return (
    <fieldset ref={editor} className="flex flex-col gap-1.5">
      <legend className="mb-1.5 font-medium">{t('mcp.args')}</legend>
      {args.map((argument, index) => (
        // An argument is known by its position.
        <div key={index} className="flex items-start gap-1">
          <Textarea
            minRows={1}
            aria-label={t('mcp.argument', { index: index + 1 })}
            spellCheck={false}
            value={argument}
            onChange={(event) => onChange(args.with(index, event.target.value))}
            onKeyDown={(event) => {
              // Shift+Enter still puts a line break into the argument, and an Enter that confirms
              // input-method text is left alone. A plain Enter in the second argument, at index 1,
              // inserts an empty one at index 2.
              if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
              event.preventDefault()
              add(index + 1)
            }}
            className="font-mono"
          />
          <IconButton
            icon={X}
            label={t('mcp.removeArgument', { index: index + 1 })}
            onClick={() => onChange(args.filter((_, other) => other !== index))}
          />
        </div>
      ))}
      <p className="text-secondary text-muted">{t('mcp.argsHint')}</p>
      <Button variant="secondary" size="sm" className="self-start" onClick={() => add(args.length)}>
        <Icon icon={Plus} size="sm" />
        {t('mcp.addArgument')}
      </Button>
    </fieldset>
  )
}
