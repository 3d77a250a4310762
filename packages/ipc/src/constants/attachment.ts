const MB = 1024 * 1024

/** The largest file that can be attached. */
export const MAX_ATTACHMENT_BYTES = 100 * MB

/** The largest picture: models refuse those whose base64 text is longer than 5 MB. */
export const MAX_ATTACHED_PICTURE_BYTES = (5 * MB * 3) / 4

/** A larger file is sent in pieces of this size. */
export const ATTACHMENT_CHUNK_BYTES = 2 * MB

/** How long something unsent is kept: a draft, and the files that are attached to it. */
export const DRAFT_LIFETIME_MS = 30 * 24 * 60 * 60_000
