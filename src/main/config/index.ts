export { createConfigurationTools } from './configurationTool.ts'
export { openConfig } from './openConfig.ts'
