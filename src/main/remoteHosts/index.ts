export { openRemoteHosts } from './openRemoteHosts.ts'
export { requireSshHost, runOverSsh } from './sshClient.ts'
