import { Copy } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { tellFailure } from '../../store/index.ts'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from './DropdownMenu.tsx'

interface MarkedText {
  text: string
  x: number
  y: number
}

/** For a right click on marked text, where the browser's own menu would print it, or ask a search engine on the web for it. */
export function MarkedTextMenu() {
  const { t } = useTranslation()
  const [marked, setMarked] = useState<MarkedText>()
  useEffect(() => {
    const open = (event: MouseEvent) => {
      const selection = getSelection()
      const place = event.target as Element
      if (event.defaultPrevented || !selection || selection.isCollapsed || !selection.containsNode(place, true)) return
      // In fields, the browser's menu pastes and corrects the spelling.
      if (place.closest(':read-write, [readonly]')) return
      event.preventDefault()
      setMarked({ text: selection.toString(), x: event.clientX, y: event.clientY })
    }
    document.addEventListener('contextmenu', open)
    return () => document.removeEventListener('contextmenu', open)
  }, [])
  if (!marked) return null
  const { text, x, y } = marked
  return (
    <DropdownMenu open onOpenChange={() => setMarked(undefined)}>
      <DropdownMenuTrigger
        tabIndex={-1}
        aria-label={t('common.copy')}
        className="fixed size-0"
        style={{ left: x, top: y }}
      />
      {/* The text stays marked, so nothing else takes the focus. */}
      <DropdownMenuContent onCloseAutoFocus={(event) => event.preventDefault()}>
        <DropdownMenuItem
          icon={Copy}
          onSelect={() => void tellFailure(navigator.clipboard.writeText(text), t('common.copyFailed'))}
        >
          {t('common.copy')}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
