export type * from './gatewayRequest.ts'
export type * from './providerManifest.ts'
