import { z } from 'zod'

/** A text that says something. As a pattern it would stand in the tool's schema, and some local models refuse those. */
export const filledText = z.string().refine((text) => text.trim() !== '', 'The text is empty.')
