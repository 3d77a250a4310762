export { findSecrets, SECRET_KINDS, type SecretKind, strikeOutSecrets } from './findSecrets.ts'
export { provisionFileKey } from './fileKey.ts'
export { createMemorySecretStore } from './memorySecretStore.ts'
export { createSecretStore, type SecretStore } from './secretStore.ts'
