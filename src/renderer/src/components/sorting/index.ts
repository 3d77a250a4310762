export { SortingArea, type IsPlace } from './SortingArea.tsx'
export { SortingHandle } from './SortingHandle.tsx'
