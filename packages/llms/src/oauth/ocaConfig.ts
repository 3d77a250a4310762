/*
 * Settles which client, identity service and model address each OCA mode uses. Variable names are
 * built from the mode, and a caller's partial config is laid over what the environment says. The
 * defaults are getters, so each resolve asks for the variables anew instead of keeping what they
 * held at load.
 */
import { readAddress, readVariable } from '../config/tarvoEnvironment.ts'

export type OcaMode = 'internal' | 'external'

interface OcaEnvironment {
  clientId: string
  /** Where the identity service stands. */
  idcsUrl: string
  scopes: string
  /** Where the models are. */
  baseUrl: string
}

export type OcaConfig = Record<OcaMode, OcaEnvironment>
export type PartialOcaConfig = Partial<Record<OcaMode, Partial<OcaEnvironment>>>

/** Empty until the variables are set, such as TARVO_OCA_INTERNAL_CLIENT_ID and TARVO_OCA_EXTERNAL_IDCS_URL. */
const OCA_CONFIG_DEFAULTS: OcaConfig = {
  get internal() {
    return readEnvironment('internal')
  },
  get external() {
    return readEnvironment('external')
  },
}

function readEnvironment(mode: OcaMode): OcaEnvironment {
  return {
    clientId: readVariable(ocaVariable(mode, 'CLIENT_ID')),
    idcsUrl: readAddress(ocaVariable(mode, 'IDCS_URL')),
    scopes: readVariable(ocaVariable(mode, 'SCOPES')) || 'openid offline_access',
    baseUrl: readAddress(ocaVariable(mode, 'BASE_URL')),
  }
}

export function ocaVariable(mode: OcaMode, name: string): string {
  return `TARVO_OCA_${mode.toUpperCase()}_${name}`
}

export function resolveConfig(config: PartialOcaConfig = {}): OcaConfig {
  // Fields are laid over one by one: { internal: { clientId: 'x' } } keeps the other three from
  // the environment. A field given as undefined still replaces its default.
  return {
    internal: { ...OCA_CONFIG_DEFAULTS.internal, ...config.internal },
    external: { ...OCA_CONFIG_DEFAULTS.external, ...config.external },
  }
}

export function resolveMode(mode: unknown): OcaMode {
  // Whatever is not exactly 'external' means internal, undefined and 'External' included.
  return mode === 'external' ? mode : 'internal'
}
