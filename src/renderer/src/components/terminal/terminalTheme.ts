/*
 * Builds an xterm theme from a colour scheme, either from fixed colours or from the page's CSS
 * variables. Those are read at the call, so a later change of the page's colours needs another
 * call.
 */
import type { Settings } from '@loomdesk/ipc'
import type { ITheme } from '@xterm/xterm'

type Screen = Record<'background' | 'foreground', string>
type TerminalTheme = ITheme & Screen

const screens = {
  green: { background: '#0a0f0a', foreground: '#33ff66' },
  amber: { background: '#160f00', foreground: '#ffb000' },
}

/** The colours of a terminal's screen. With "theme" they are the page's, as it has them now. */
export function schemeTheme(scheme: Settings['terminal.scheme']): TerminalTheme {
  if (scheme === 'theme') {
    return toTheme({ background: cssVar('--ad-canvas'), foreground: cssVar('--ad-fg') }, cssVar('--ad-accent'))
  }
  const screen = screens[scheme]
  return toTheme(screen, screen.foreground)
}

function toTheme(screen: Screen, accent: string): TerminalTheme {
  // Two more hex digits set the opacity: #33ff66 becomes #33ff6655, about a third. This needs an
  // accent written as #rrggbb.
  return { ...screen, cursor: accent, selectionBackground: `${accent}55` }
}

const cssVar = (name: string) => getComputedStyle(document.documentElement).getPropertyValue(name).trim()
