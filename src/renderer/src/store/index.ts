// What the subjects build their stores with. The stores themselves stand in the folders of their subjects.
export { useCapabilities } from './capabilities.ts'
export { setConfigValue, useConfigValue } from './config.ts'
export { getRendererDeviceId } from './deviceId.ts'
export { useLanguage } from './language.ts'
export { newId } from './newId.ts'
export { SharedReading } from './sharedReading.ts'
export { PROMPT_HISTORY_KEY, readStorage, readStoredJson, writeStorage } from './storage.ts'
export { Store, storePerKey, useStore } from './store.ts'
