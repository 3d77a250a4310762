export { UpdateChip } from './UpdateChip.tsx'
