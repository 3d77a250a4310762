export { invoke, isMac, isRemoteClient, onEvent, onReconnect } from './client.ts'
