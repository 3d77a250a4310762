export { openRemoteHosts } from './openRemoteHosts.ts'
