import type { Gallery } from './gallery.ts'

const modules = import.meta.glob<Gallery>('../**/*.gallery.tsx', { eager: true, import: 'default' })

/** A module of its own, because what is found like this is loaded before everything that the same module imports. */
export const galleries = Object.values(modules).toSorted((a, b) => a.title.localeCompare(b.title))
