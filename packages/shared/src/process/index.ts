export { resolveTarvoBuildEnv, withResolvedTarvoBuildEnv } from './buildEnvironment.ts'
export { augmentNodeCommandForDebug } from './debug.ts'
export { getDefaultShell, getShellArgs } from './shell.ts'
export { locateProgram } from './programFile.ts'
