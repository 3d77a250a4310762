export { openConfigChannels } from './configChannels.ts'
