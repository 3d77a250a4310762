import { useEffect, useRef } from 'react'
import { useConfigValue } from '../../store/index.ts'
import { useTheme } from '../ui/index.ts'
import type { Emulator } from './emulator.ts'
import { schemeTheme } from './terminalTheme.ts'

/** Shows a terminal, which goes on when this is gone. */
export function PtyTerminal({ emulator }: { emulator: Emulator }) {
  const place = useRef<HTMLDivElement>(null)
  const { theme } = useTheme()
  const [scheme] = useConfigValue('terminal.scheme', 'theme')
  useEffect(() => {
    const colours = schemeTheme(scheme)
    emulator.setTheme(colours)
    place.current!.style.background = colours.background
    // eslint-disable-next-line react/exhaustive-effect-dependencies -- the page has other colours with each theme
  }, [emulator, scheme, theme])
  useEffect(() => emulator.show(place.current!), [emulator])
  return <div ref={place} data-global-shortcuts-disabled className="h-full overflow-hidden py-1 pl-3" />
}
