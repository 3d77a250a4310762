import { realpathSync, statSync } from 'node:fs'
import { resolve } from 'node:path'
import { readVariable } from './environment.ts'
import { executableCandidates } from './executableCandidates.ts'
import type { LaunchRequest } from './launch.ts'
import { SandboxPolicyError } from './sandboxPolicyError.ts'

/** The real path of the program that would run, links followed. A bare name is looked up in the given environment only. */
export function resolveNativeExecutable(
  { executable, cwd = process.cwd() }: Pick<LaunchRequest, 'executable' | 'cwd'>,
  environment: NodeJS.ProcessEnv,
): string {
  if (/[/\\]/.test(executable)) {
    const path = resolve(cwd, executable)
    const realPath = findRealFile(path)
    if (realPath === undefined) throw new SandboxPolicyError(`Isolated executable does not exist: ${path}`)
    return realPath
  }
  if (readVariable(environment, 'PATH') === undefined) {
    throw new SandboxPolicyError(`Isolated executable requires an explicit PATH: ${executable}`)
  }
  for (const candidate of executableCandidates(executable, process.platform, environment)) {
    const realPath = findRealFile(candidate)
    if (realPath !== undefined) return realPath
  }
  throw new SandboxPolicyError(`Isolated executable is absent from the explicit PATH: ${executable}`)
}

function findRealFile(path: string): string | undefined {
  try {
    const realPath = realpathSync.native(path)
    return statSync(realPath).isFile() ? realPath : undefined
  } catch {
    return undefined
  }
}
