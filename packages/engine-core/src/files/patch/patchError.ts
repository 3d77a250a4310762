/** A patch that cannot be applied. The model reads its message. */
export class PatchError extends Error {
  override name = 'PatchError'
}
