import { clampUiZoom, UI_ZOOM } from '@loomdesk/ipc/constants/zoom'
import { useEffect } from 'react'
import { isRemoteClient } from '../../ipc/index.ts'
import { useConfigValue } from '../../store/index.ts'

// By their place in the browser, which takes "=" for plus and "_" for minus: on the main keys and on those for numbers.
const steps: Readonly<Record<number, number>> = { 187: 1, 107: 1, 189: -1, 109: -1 }
const zeroes = [48, 96]

/** What the wheel turns for one step. A pinch arrives as many small turns, which add up to little more than one of a wheel. */
const STEP_DISTANCE = 5
const MAX_TURN = 2 * STEP_DISTANCE

/** Ctrl with plus, minus, zero or the wheel changes the setting. The browser would change a size of its own. */
export function useZoomKeys(): void {
  const [, setZoom] = useConfigValue('ui.zoom', 1)
  useEffect(() => {
    if (isRemoteClient) return undefined
    let turned = 0
    const change = (count: number) => setZoom((zoom) => clampUiZoom(zoom + count * UI_ZOOM.step))
    const press = (event: KeyboardEvent) => {
      const { ctrlKey, metaKey, altKey, keyCode, defaultPrevented } = event
      const step = steps[keyCode]
      if (defaultPrevented || altKey || !(ctrlKey || metaKey)) return
      if (step === undefined && !zeroes.includes(keyCode)) return
      event.preventDefault()
      if (step === undefined) setZoom(1)
      else change(step)
    }
    const turn = (event: WheelEvent) => {
      // Boards and pictures have a size of their own.
      if (event.defaultPrevented || !event.ctrlKey) return
      event.preventDefault()
      turned += Math.max(-MAX_TURN, Math.min(MAX_TURN, -event.deltaY))
      const count = Math.trunc(turned / STEP_DISTANCE)
      turned -= count * STEP_DISTANCE
      if (count !== 0) change(count)
    }
    // Whatever else has a use for the keys listens further down, and comes first.
    window.addEventListener('keydown', press)
    document.addEventListener('wheel', turn, { passive: false })
    return () => {
      window.removeEventListener('keydown', press)
      document.removeEventListener('wheel', turn)
    }
  }, [setZoom])
}
