import { type ComponentType, createElement, lazy, type ReactNode, useLayoutEffect, useState } from 'react'

/**
 * A component that the page fetches when it is first shown: `lazyPiece(async () => (await import('./GitCard.tsx')).GitCard)`.
 * It needs no `Suspense`, behind which React would hold it back for 300 ms.
 */
export function lazyPiece<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  until: ReactNode = null,
): ComponentType<Props> {
  let fetched: ComponentType<Props> | undefined
  let fetching: Promise<ComponentType<Props>> | undefined
  const fetchPiece = async () => {
    try {
      return (fetched = await (fetching ??= load()))
    } catch (error) {
      // The next component that is shown tries again.
      fetching = undefined
      throw error
    }
  }
  function Piece(props: Props) {
    const [Component, setComponent] = useState(() => fetched)
    const [failure, setFailure] = useState<{ error: unknown }>()
    useLayoutEffect(() => {
      if (Component) return
      fetchPiece().then(
        (component) => setComponent(() => component),
        (error: unknown) => setFailure({ error }),
      )
    }, [Component])
    if (failure) throw failure.error
    return Component ? createElement(Component, props) : until
  }
  loaders.set(Piece, fetchPiece)
  return Piece
}

/** Like `lazyPiece`, for a view. What was shown before stays until the view has been fetched. */
export function lazyView<Props extends object>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  // React's own type takes any component and gives one with exact properties.
  return lazy(async () => ({ default: (await load()) as ComponentType<object> })) as ComponentType<Props>
}

const loaders = new WeakMap<object, () => Promise<unknown>>()

/** Fetches pieces before they are shown. */
export function fetchPieces(pieces: readonly object[]): void {
  // A component that could not be loaded reports it when it is shown.
  for (const piece of pieces)
    loaders
      .get(piece)?.()
      .catch(() => {})
}
