import { localizedText } from '@loomdesk/ipc'

/** Why a model could not describe an automation, in the person's language. */
export class ModelFailure<Fault extends string> extends Error {
  readonly code: Fault

  constructor(code: Fault, detail: string, cause?: unknown) {
    super(localizedText(detail, `automationFailures.${code}`, { detail }), { cause })
    this.code = code
  }
}
