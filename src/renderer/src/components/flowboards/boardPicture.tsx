import type { FlowboardDiagram } from '@loomdesk/ipc/areas/flowboard'
import { ConnectionMode, getViewportForBounds, ReactFlow } from '@xyflow/react'
import { domToBlob } from 'modern-screenshot'
import { createRoot } from 'react-dom/client'
import { findBounds } from './boardBounds.ts'
import { BoxView } from './BoxView.tsx'
import { CanvasItems, NOTHING_SELECTED } from './canvasItems.ts'

const MARGIN = 40

/** Browsers draw no larger picture. */
const MAX_SIDE = 16_000
const MAX_AREA = 200_000_000

/** Copying all several hundred styles of each element would take a minute for a large board. */
const STYLES = `
  display position inset top left right bottom width height max-width box-sizing padding margin border border-radius
  flex-direction align-items justify-content gap overflow transform transform-origin z-index visibility opacity
  color background background-color font font-family font-size font-weight line-height text-align
  white-space white-space-collapse text-wrap overflow-wrap object-fit mask mask-image mask-position mask-size mask-repeat
  fill stroke stroke-width stroke-dasharray stroke-linecap stroke-linejoin marker-start marker-end
  text-anchor dominant-baseline
`
  .trim()
  .split(/\s+/)

/**
 * Draws the whole board as a PNG, also what is out of sight. In the light theme on white, since it goes into documents. What
 * the person sees stays as it is: the picture is taken of a board of its own behind the page.
 */
export async function drawPicture(diagram: FlowboardDiagram): Promise<Blob> {
  const bounds = findBounds(diagram)
  const full = [bounds.width, bounds.height].map((side) => Math.max(1, Math.ceil(side)) + 2 * MARGIN) as [
    number,
    number,
  ]
  const scale = Math.min(1, MAX_SIDE / Math.max(...full), Math.sqrt(MAX_AREA / (full[0] * full[1])))
  const [width, height] = [Math.ceil(full[0] * scale), Math.ceil(full[1] * scale)]
  const viewport = getViewportForBounds(bounds, width, height, 0.01, 2, `${MARGIN * scale}px`)

  const element = document.createElement('div')
  element.dataset['theme'] = 'light'
  element.inert = true
  element.style.setProperty('--xy-background-color', '#ffffff')
  element.className = 'board text-fg'
  Object.assign(element.style, {
    position: 'fixed',
    top: '0',
    left: '-100000px',
    width: `${width}px`,
    height: `${height}px`,
  })
  document.body.append(element)
  const root = createRoot(element)
  try {
    const items = new CanvasItems()
    await new Promise<unknown>((resolve) => {
      root.render(
        <ReactFlow
          nodes={items.listNodes(diagram, NOTHING_SELECTED)}
          edges={items.listEdges(diagram, NOTHING_SELECTED)}
          nodeTypes={NODE_TYPES}
          defaultViewport={viewport}
          minZoom={0.01}
          connectionMode={ConnectionMode.Loose}
          proOptions={{ hideAttribution: true }}
          width={width}
          height={height}
          onInit={resolve}
        />,
      )
    })
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
    const blob = await domToBlob(element, {
      width,
      height,
      backgroundColor: '#ffffff',
      includeStyleProperties: STYLES,
      style: { position: 'static' },
    })
    if (blob.size === 0) throw new Error('The image renderer returned no valid PNG.')
    return blob
  } finally {
    root.unmount()
    element.remove()
  }
}

const NODE_TYPES = { box: BoxView }
