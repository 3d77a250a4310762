/** Whether a file can have the name on every usual system. */
export function isFileName(name: string): boolean {
  return (
    name !== '' &&
    Buffer.byteLength(name) <= 200 &&
    // eslint-disable-next-line no-control-regex -- control characters are what it looks for
    !/[\\/<>:"|?*\u0000-\u001f]|[. ]$/.test(name) &&
    !/^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i.test(name)
  )
}
