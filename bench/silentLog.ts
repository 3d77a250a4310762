/** For services that are measured. */
export const silentLog = { debug() {}, info() {}, warn() {}, error() {}, isLevelEnabled: () => false }
