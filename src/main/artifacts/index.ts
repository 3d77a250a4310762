export { type ArtifactServices, openArtifacts } from './openArtifacts.ts'
