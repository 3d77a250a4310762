/** Excel calls a file damaged that goes beyond them. `characters` are those of a text in one cell. */
export const SHEET_LIMITS = { rows: 1_048_576, columns: 16_384, characters: 32_767 }
