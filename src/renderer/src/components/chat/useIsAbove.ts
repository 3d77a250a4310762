import { useEffect, useState, type RefObject } from 'react'

/** Whether a row of the list lies above what is in sight, be it in the page or not. -1 stands for none. */
export function useIsAbove(scroller: RefObject<HTMLElement | null>, index: number): boolean {
  const [isAbove, setAbove] = useState(false)
  useEffect(() => {
    const watched = scroller.current
    if (!watched || index === -1) return undefined
    let list: Element | null = null
    const look = () => {
      const row = watched.querySelector(`[data-item-index="${index}"]`)
      const first = watched.querySelector<HTMLElement>('[data-item-index]')
      if (first && first.parentElement !== list) {
        list = first.parentElement!
        exchange.observe(list, { childList: true })
      }
      setAbove(
        row
          ? row.getBoundingClientRect().bottom <= watched.getBoundingClientRect().top
          : first !== null && index < Number(first.dataset.itemIndex),
      )
    }
    // After a long way, the list exchanges its rows only when the scrolling is over.
    const exchange = new MutationObserver(look)
    const firstLook = requestAnimationFrame(look)
    watched.addEventListener('scroll', look, { passive: true })
    return () => {
      cancelAnimationFrame(firstLook)
      exchange.disconnect()
      watched.removeEventListener('scroll', look)
    }
  }, [scroller, index])
  return isAbove && index !== -1
}
