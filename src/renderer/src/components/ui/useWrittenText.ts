import { useEffect, useEffectEvent, useState, type ChangeEvent, type KeyboardEvent } from 'react'

/**
 * For a field whose text is kept as a whole: when the person leaves it, presses Enter in its one line, or closes what it
 * stands in.
 */
export function useWrittenText(kept: string, keep: (text: string) => void) {
  const [written, setWritten] = useState<string>()
  const end = () => {
    if (written !== undefined && written !== kept) keep(written)
    setWritten(undefined)
  }
  // A field that is taken away says nothing of its lost focus.
  const endWithField = useEffectEvent(end)
  useEffect(() => () => endWithField(), [])
  return {
    value: written ?? kept,
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => setWritten(target.value),
    onBlur: end,
    onKeyDown(event: KeyboardEvent<HTMLInputElement | HTMLTextAreaElement>) {
      const isOneLine = event.currentTarget instanceof HTMLInputElement
      if (isOneLine && event.key === 'Enter' && !event.nativeEvent.isComposing) end()
    },
  }
}
