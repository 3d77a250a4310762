export { getDroppedFilePath, invoke, isMac, isRemoteClient, isWindows, onEvent, onReconnect, Refusal, translateRefusal } from './client.ts'
