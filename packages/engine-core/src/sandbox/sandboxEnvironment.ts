import { withResolvedTarvoBuildEnv } from '@loomdesk/engine-shared'

/** What programs need to find their way, and nothing that opens anything. */
const SANDBOX_ENV_ALLOWLIST = [
  'PATH HOME USER LOGNAME SHELL TERM TZ LANG LANGUAGE LC_ALL LC_CTYPE TMPDIR TMP TEMP',
  'NODE_ENV TARVO_BUILD_ENV NODE_EXTRA_CA_CERTS LOOMDESK_MTLS_CERT_REF',
  // Windows
  'Path PATHEXT SystemRoot SYSTEMROOT SystemDrive windir ComSpec OS PROCESSOR_ARCHITECTURE ProgramData ProgramFiles',
  'USERNAME USERPROFILE HOMEDRIVE HOMEPATH APPDATA LOCALAPPDATA',
].flatMap((names) => names.split(' '))

const PROXY_ENV_VARS = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'NO_PROXY'].flatMap((name) => [
  name,
  name.toLowerCase(),
])

export interface SandboxEnvOptions {
  /** What the child would see without isolation; the process's own environment when absent. */
  env?: NodeJS.ProcessEnv
  allowedEnvVars?: readonly string[]
  /** Hears once which variables held the credentials of a proxy. */
  onScrubbed?: (names: string[]) => void
  execArgv?: readonly string[]
}

/** The environment of an isolated child: a short list of names, and proxies without their credentials. */
export function buildSandboxEnv(options: SandboxEnvOptions = {}): Record<string, string> {
  const { env = process.env, allowedEnvVars = [], onScrubbed, execArgv } = options
  const environment: Record<string, string> = {}
  for (const name of [...SANDBOX_ENV_ALLOWLIST, ...allowedEnvVars]) {
    const value = env[name]
    if (value !== undefined) environment[name] = value
  }
  const scrubbed: string[] = []
  for (const name of PROXY_ENV_VARS) {
    const value = env[name]
    if (value === undefined) continue
    environment[name] = scrubProxyCredentials(value)
    if (environment[name] !== value) scrubbed.push(name)
  }
  if (scrubbed.length > 0) onScrubbed?.(scrubbed)
  return withResolvedTarvoBuildEnv(environment, { execArgv })
}

/** Takes user name and password out of a proxy's address, which may stand there without a scheme. */
export function scrubProxyCredentials(value: string): string {
  const url = value.includes('://') ? URL.parse(value) : null
  // An "@" further behind belongs to the path.
  if (url && url.username === '' && url.password === '') return value
  return value.replace(/^([a-z][a-z\d+.-]*:\/\/)?.*@/is, '$1')
}
