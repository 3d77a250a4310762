interface Connections {
  dispatch(options: object, handler: object): boolean
}

/**
 * The process's own connections without their limits. They give up after five minutes of silence, and a model on
 * somebody's own machine may read longer than that before it says a word.
 */
const patientConnections: Connections = {
  dispatch: (options, handler) => {
    // Node.js shares them under this name with every copy of its HTTP client.
    const connections = Reflect.get(globalThis, Symbol.for('undici.globalDispatcher.1')) as Connections
    return connections.dispatch({ ...options, headersTimeout: 0, bodyTimeout: 0 }, handler)
  },
}

/** How every request to a provider is sent. */
export const CONNECTION_OPTIONS = {
  // Key and conversation are for the configured address, and must not travel on to wherever that one points.
  redirect: 'manual',
  dispatcher: patientConnections,
} as RequestInit
