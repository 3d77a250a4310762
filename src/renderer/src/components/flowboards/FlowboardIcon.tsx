/*
 * Draws an icon from its data URL: as an image with its own colours, or, when the id begins with
 * `ph:`, as a mask.
 */
import { useMemo } from 'react'
import { getFlowboardIconDataUrl } from './flowboardIconUrl.ts'

/** Line icons have the colour of the text around them. */
export function FlowboardIcon({ id, size = 32 }: { id: string; size?: number }) {
  const url = useMemo(() => getFlowboardIconDataUrl(id), [id])
  if (!id.startsWith('ph:')) {
    return <img src={url} alt="" width={size} height={size} draggable={false} className="object-contain" />
  }
  // The mask lets the span's background, the current text colour, show only where the icon has its
  // strokes.
  const mask = `url("${url}") center / contain no-repeat`
  return (
    <span
      aria-hidden
      className="inline-block bg-current"
      style={{ width: size, height: size, mask, WebkitMask: mask }}
    />
  )
}
