/** Where the documents of projects and sessions lie, each in a library of its own, among those of their folder. */
export const PROJECTS_DIRECTORY = 'proyects'
export const SESSIONS_DIRECTORY = 'loom'

/** Belongs to the library of artifacts, and lies among the documents of a folder. */
export const ARTIFACTS_DIRECTORY = 'artefactos'
