/*
 * Turns the text before the caret into suggestions and lets the keyboard work on them. The text
 * goes to the autocomplete, whose token and options decide what is shown; `takeKey` then moves the
 * mark, closes the list, runs a command or writes the option through `prompt`. The owner has to
 * call `reset` when the text changes, since mark and closed token outlast it.
 */
import { useState } from 'react'
import type { ComposerPlace } from '../../contributions/index.ts'
import { matchSlashCommand } from './slashCommands.ts'
import { useAutocomplete } from './useAutocomplete.ts'
import type { usePromptText } from './usePromptText.ts'

interface Needs {
  prompt: ReturnType<typeof usePromptText>
  workspace: ComposerPlace
  runCommand(command: NonNullable<ReturnType<typeof matchSlashCommand>>): void
}

/** What the list above the text field offers, which option of it is marked, and the keys that it takes from the field. */
export function useSuggestionList({ prompt, workspace, runCommand }: Needs) {
  const [marked, setMarked] = useState(0)
  // Escape keeps the token here, and the list stays hidden while the same token is found.
  const [closedToken, setClosedToken] = useState<string>()
  const found = useAutocomplete(prompt.written, workspace)
  const suggestions = found?.token === closedToken ? undefined : found
  // The list can shrink under the mark: a mark of 5 with three options becomes 2. An empty list
  // gives -1, so no option is active and `takeKey` leaves the key to the field.
  const active = Math.min(marked, (suggestions?.options.length ?? 1) - 1)

  const pick = (value: string) => {
    const { token } = suggestions!
    const start = prompt.written.length - token.length
    const inserted = matchSlashCommand(value) ? value : `${value} `
    const caret = start + inserted.length
    prompt.write(prompt.text.slice(0, start) + inserted + prompt.text.slice(prompt.written.length), caret)
  }

  return {
    suggestions,
    active,
    mark: setMarked,
    pick,

    /** The text has changed. */
    reset() {
      setMarked(0)
      setClosedToken(undefined)
    },

    /** Answers whether the key was meant for the list. */
    takeKey(key: string): boolean {
      const option = suggestions?.options[active]
      if (!suggestions || !option) return false
      const { length } = suggestions.options
      // Only Enter runs a command. Tab writes it into the text instead.
      const command = key === 'Enter' && matchSlashCommand(option.value)
      // Both directions wrap: of three options, down from 2 gives 0, and up from 0 gives (0 + 3 -
      // 1) % 3 = 2.
      if (key === 'ArrowDown') setMarked((active + 1) % length)
      else if (key === 'ArrowUp') setMarked((active + length - 1) % length)
      else if (key === 'Escape') setClosedToken(suggestions.token)
      else if (command) runCommand(command)
      else if (key === 'Enter' || key === 'Tab') pick(option.value)
      else return false
      return true
    },
  }
}
