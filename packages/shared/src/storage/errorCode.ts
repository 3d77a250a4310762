/** Whether a call to the operating system failed for one of these reasons, such as "ENOENT". */
export function hasErrorCode(error: unknown, ...codes: string[]): boolean {
  return error instanceof Error && 'code' in error && typeof error.code === 'string' && codes.includes(error.code)
}
