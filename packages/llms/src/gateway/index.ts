export { createHandlerAsync } from './apiHandler.ts'
export { createGateway } from './gateway.ts'
export { setRateLimitSink } from './rateLimits.ts'
export { toGatewayCapabilities } from './registration.ts'
