export { dispatch, LOCAL_DEVICE_ID, type HandlerTable, type RequestContext } from './dispatch.ts'
export { createEvents, type Events } from './events.ts'
