import { DesignColor } from '@loomdesk/ipc/areas/artifacts'

const DECLARATION = /--loom-accent\s*:\s*(#[\da-f]{6})\s*;/gi
const OVERRIDE = /\n\/\* loom:accent \*\/ :root \{ --loom-accent: #[\da-f]{6}; \}$/

/** The accent colour of styles, if they have one. */
export function readDesignColor(styles: string): string | undefined {
  const last = [...styles.matchAll(DECLARATION)].at(-1)?.[1]?.toLowerCase()
  return DesignColor.safeParse(last).data
}

/** Sets the accent colour behind all else in the styles. Null gives them their own back, and without a colour they stay. */
export function withDesignColor(styles: string, color: string | null | undefined): string {
  if (color === undefined) return styles
  const own = styles.replace(OVERRIDE, '')
  return color === null ? own : `${own}\n/* loom:accent */ :root { --loom-accent: ${color}; }`
}
