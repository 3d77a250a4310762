export {
  getDroppedFilePath,
  invoke,
  isMac,
  isRemoteClient,
  isWindows,
  onEvent,
  onPicture,
  onReconnect,
  Refusal,
  translateMessage,
} from './client.ts'
