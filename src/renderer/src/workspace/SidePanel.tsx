import type { ParseKeys } from 'i18next'
import type { LucideIcon } from 'lucide-react'
import { type ReactNode, useEffect, useRef } from 'react'
import { Icon, Tabs, TabsContent, TabsList, TabsTrigger, Tooltip } from '../components/ui/index.ts'
import { Part } from '../contributions/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { rescueFocus } from './useRescuedFocus.ts'

interface SidePanelProps {
  tabs: readonly SidePanelTab[]
  openTab: string
  onTabChange(tab: string): void
  /** What closes the panel, unless something around it does. */
  toggle?: ReactNode
}

export interface SidePanelTab {
  id: string
  label: ParseKeys
  icon: LucideIcon
  content: ReactNode
  /** The content begins anew with another one. */
  contentKey?: string
}

/** With more tabs than this, only the open one has its name written out. */
const maxNamed = 4

/** What stands beside a conversation, one tab at a time. */
export function SidePanel({ tabs, openTab, onTabChange, toggle }: SidePanelProps) {
  const { t } = useTranslation()
  const keptFocus = useKeptFocus(openTab)
  const openLabel = tabs.find(({ id }) => id === openTab)?.label
  const isNamed = (id: string) => tabs.length <= maxNamed || id === openTab
  return (
    <Tabs asChild value={openTab} onValueChange={onTabChange}>
      <aside {...keptFocus} aria-label={openLabel && t(openLabel)} className="flex h-full min-w-0 flex-col">
        <header className="flex h-11 shrink-0 items-center gap-1 border-b border-border pr-2 pl-3">
          <TabsList className="min-w-0 flex-1 border-none">
            {tabs.map(({ id, label, icon }) => (
              <Tooltip key={id} content={isNamed(id) ? undefined : t(label)}>
                <TabsTrigger value={id} aria-label={t(label)} className="mb-0 h-11">
                  <Icon icon={icon} />
                  {isNamed(id) && t(label)}
                </TabsTrigger>
              </Tooltip>
            ))}
          </TabsList>
          {toggle}
        </header>
        {tabs.map(({ id, content, contentKey }) => (
          <TabsContent key={id} value={id} className="min-h-0 flex-1 overflow-y-auto -outline-offset-2">
            <Part key={contentKey}>{content}</Part>
          </TabsContent>
        ))}
      </aside>
    </Tabs>
  )
}

/** When another tab comes forward in place of the one with the focus, the keyboard goes on in it. */
function useKeptFocus(openTab: string) {
  const ref = useRef<HTMLElement>(null)
  const hasFocus = useRef(false)
  const shown = useRef(openTab)
  useEffect(() => {
    if (shown.current === openTab) return undefined
    shown.current = openTab
    if (!hasFocus.current) return undefined
    // What was just opened may take the focus itself.
    const timer = setTimeout(
      () => rescueFocus(ref.current?.querySelector<HTMLElement>('[role=tabpanel]:not([hidden])')),
      50,
    )
    return () => clearTimeout(timer)
  }, [openTab])
  return {
    ref,
    onFocus: () => void (hasFocus.current = true),
    // Not called when what has the focus is taken out of the page.
    onBlur: () => void (hasFocus.current = false),
  }
}
