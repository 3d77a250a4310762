import type { SecretStore } from './secretStore.ts'

/** Keeps secrets as long as the process lives. */
export function createMemorySecretStore(secrets: Readonly<Record<string, string>> = {}): SecretStore {
  const values = new Map(Object.entries(secrets))
  return {
    get: (id) => values.get(id) ?? null,
    async set(id, value) {
      values.set(id, value)
    },
    async delete(id) {
      values.delete(id)
    },
  }
}
