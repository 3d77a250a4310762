/** The longest secret, in characters. */
export const LONGEST_SECRET = 65_536

export const LONGEST_ENTRY_NAME = 200

/** Of a vault's master password. It protects everything else, and nobody can slow down who guesses at a copied file. */
export const SHORTEST_MASTER_PASSWORD = 8
