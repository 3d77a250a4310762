export const BEGIN_PATCH = '*** Begin Patch'
export const END_PATCH = '*** End Patch'
export const END_OF_FILE = '*** End of File'

/** Each is followed by a path on the same line. */
export const fileMarkers = {
  add: '*** Add File:',
  update: '*** Update File:',
  delete: '*** Delete File:',
  moveTo: '*** Move to:',
} as const
