export { getDataDir, getDataPath, prepareDataDir } from './dataDir.ts'
