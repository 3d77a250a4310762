export { invoke, isMac, isRemoteClient, onEvent, onReconnect, Refusal, translateRefusal } from './client.ts'
