/** People know a server by its address with or without the "/v1" at its end. */
export function withoutVersion(address: string): string {
  return address.replace(/\/+$/, '').replace(/\/v1$/, '')
}
