export { createHandlerAsync } from './apiHandler.ts'
export { createGateway } from './gateway.ts'
export { toGatewayCapabilities } from './registration.ts'
