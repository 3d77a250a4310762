import { lazy, type ComponentType } from 'react'

/**
 * A component that the page fetches when it is first shown: `lazyPiece(async () => (await import('./GitCard.tsx')).GitCard)`.
 * Whoever shows it has a `Suspense` around it.
 */
export function lazyPiece<Props extends object>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  // React's own type takes any component and gives one with exact properties.
  const Piece = lazy(async () => ({ default: (await load()) as ComponentType<object> })) as ComponentType<Props>
  loaders.set(Piece, load)
  return Piece
}

const loaders = new WeakMap<object, () => Promise<unknown>>()

/** Fetches pieces before they are shown. React itself fetches those of one page one after the other. */
export function fetchPieces(pieces: readonly object[]): void {
  // Whoever shows one that could not be fetched hears of it then.
  for (const piece of pieces)
    loaders
      .get(piece)?.()
      .catch(() => {})
}
