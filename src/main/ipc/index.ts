export { addEventSink, broadcastEvent } from './broadcast.ts'
export { dispatch, LOCAL_DEVICE_ID, type HandlerTable } from './dispatch.ts'
