/** Of what people name, in characters. All titles of sessions are written with each change of one. */
export const MAX_TITLE_LENGTH = 500
