import { useCallback, useState, type RefObject } from 'react'

/** Tells which of the watched rows are in sight. A row that the list has taken out of the page is not. */
export function useVisibleRows(scroller: RefObject<HTMLElement | null>) {
  const [visible, setVisible] = useState<ReadonlySet<string>>(new Set())

  /** Answers a function that ends the watch. */
  const observe = useCallback(
    (id: string, element: HTMLElement) => {
      const mark = (isVisible: boolean) =>
        setVisible((ids) => {
          if (ids.has(id) === isVisible) return ids
          return new Set(isVisible ? [...ids, id] : [...ids].filter((other) => other !== id))
        })
      const observer = new IntersectionObserver((entries) => mark(entries.at(-1)?.isIntersecting ?? false), {
        root: scroller.current,
      })
      observer.observe(element)
      mark(true)
      return () => {
        observer.disconnect()
        mark(false)
      }
    },
    [scroller],
  )

  return { isVisible: (id: string) => visible.has(id), observe }
}
