/** People know a server by its address with or without the "/v1" at its end. */
export function withoutVersion(address: string): string {
  return address.replace(/\/+$/, '').replace(/\/v1$/, '')
}

/** Answers nothing for an address that names a version already. */
export function withVersion(address: string | undefined): string | undefined {
  return address && !/\/v\d+\w*\/*$/.test(address) ? `${withoutVersion(address)}/v1` : undefined
}
