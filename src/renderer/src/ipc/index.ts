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
  translateRefusal,
} from './client.ts'
