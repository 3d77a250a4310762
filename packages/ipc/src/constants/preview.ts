/** Stands for the port of a preview in the command, the arguments and the environment of its recipe. */
export const PREVIEW_PORT_PLACEHOLDER = '${PORT}'
