export { createDispatch, LOCAL_DEVICE_ID, type Dispatch } from './dispatch.ts'
export { createEvents, type Events } from './events.ts'
export { isDiskFullError } from './readableError.ts'
export { type RequestContext, serve, type ServedChannel } from './serve.ts'
