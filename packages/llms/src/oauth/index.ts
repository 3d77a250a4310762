export { startLocalOAuthServer, type OAuthCallback } from './localOAuthServer.ts'
