export { startLocalOAuthServer } from './localOAuthServer.ts'
