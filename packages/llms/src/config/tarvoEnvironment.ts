/**
 * Where a person's own account service stands, and what it needs for a sign-in. Each is empty until its variable is set:
 * TARVO_API_BASE_URL, TARVO_WORKOS_API_BASE_URL and TARVO_WORKOS_CLIENT_ID.
 */
export function getTarvoEnvironmentConfig() {
  return {
    apiBaseUrl: readAddress('TARVO_API_BASE_URL'),
    workosApiBaseUrl: readAddress('TARVO_WORKOS_API_BASE_URL'),
    workosClientId: readVariable('TARVO_WORKOS_CLIENT_ID'),
  }
}

export function readVariable(name: string): string {
  return process.env[name]?.trim() ?? ''
}

export function readAddress(name: string): string {
  return readVariable(name).replace(/\/+$/, '')
}
