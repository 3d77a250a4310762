import { Ellipsis } from 'lucide-react'
import { useLayoutEffect, useRef, useState, type ComponentProps, type ReactNode } from 'react'
import { cn, DropdownMenu, DropdownMenuContent, DropdownMenuTrigger, IconButton, isTouch } from './index.ts'
import { useTranslation } from '../../i18n/index.ts'

interface SidebarLineProps extends Pick<
  ComponentProps<'div'>,
  'onDragStart' | 'onDragOver' | 'onDragLeave' | 'onDrop'
> {
  rowKey: string
  /** The Tab key reaches one line of the list; the arrow keys reach the others. */
  isTabStop: boolean
  /** Read when the pointer comes. */
  describe(): string
  /** The name of what the line shows. */
  name: string
  /** Drawn when the menu opens. */
  menu: ReactNode
  /** Buttons before the menu's. */
  actions?: ReactNode
  children: ReactNode
  className?: string
}

/** One line of the sidebar, with the menu of what it shows. The menu opens on a right click too. With `onDragStart` it can be dragged. */
export function SidebarLine({
  rowKey,
  isTabStop,
  describe,
  name,
  menu,
  actions,
  children,
  className,
  ...dragging
}: SidebarLineProps) {
  const { t } = useTranslation()
  // Lines fly past while the person scrolls. Those that nobody points at do without their controls, which are hidden then.
  const [hasControls, setHasControls] = useState(isTouch)
  const [isMenuOpen, setMenuOpen] = useState(false)
  const line = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    for (const control of line.current!.querySelectorAll('button')) control.tabIndex = isTabStop ? 0 : -1
  })
  return (
    <div
      ref={line}
      data-row={rowKey}
      draggable={dragging.onDragStart && true}
      {...dragging}
      className={cn('group/line relative flex items-center', className)}
      onFocus={() => setHasControls(true)}
      onPointerEnter={({ currentTarget }) => {
        setHasControls(true)
        const text = currentTarget.querySelector('.truncate')
        const isCut = text && text.scrollWidth > text.clientWidth
        currentTarget.title = [isCut && text.textContent, describe()].filter(Boolean).join('\n')
      }}
      onContextMenu={(event) => {
        event.preventDefault()
        setMenuOpen(true)
      }}
    >
      {children}
      {hasControls && (
        <div
          className={cn(
            'absolute inset-y-0 right-0 flex items-center opacity-0 transition-opacity pointer-coarse:opacity-100',
            'group-hover/line:opacity-100 group-has-focus-visible/line:opacity-100',
            isMenuOpen && 'opacity-100',
          )}
        >
          {actions}
          <DropdownMenu open={isMenuOpen} onOpenChange={setMenuOpen}>
            <DropdownMenuTrigger asChild>
              <IconButton icon={Ellipsis} size="sm" label={t('sidebar.menu', { name })} />
            </DropdownMenuTrigger>
            <DropdownMenuContent align="end">{menu}</DropdownMenuContent>
          </DropdownMenu>
        </div>
      )}
    </div>
  )
}
