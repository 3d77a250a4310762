import { lazy, type ComponentType } from 'react'

/**
 * A component that the page fetches when it is first shown: `lazyPiece(async () => (await import('./GitCard.tsx')).GitCard)`.
 * Whoever shows it has a `Suspense` around it.
 */
export function lazyPiece<Props extends object>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  // React's own type takes any component and gives one with exact properties.
  return lazy(async () => ({ default: (await load()) as ComponentType<object> })) as ComponentType<Props>
}
