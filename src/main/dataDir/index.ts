export { getDataDir, getDataPath, nameHome, prepareDataDir } from './dataDir.ts'
