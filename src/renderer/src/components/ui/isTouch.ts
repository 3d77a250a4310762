/** Whether fingers do the work, so that there is hardly a keyboard. */
export function isTouch(): boolean {
  return window.matchMedia('(pointer: coarse)').matches
}
