import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { localizedError } from '@loomdesk/ipc'

const reason = {
  en: 'Confirm that it is you.',
  es: 'Confirma que eres tú.',
}

/** macOS can ask by itself who is at the screen. Elsewhere the vault's password has to do. */
export const canAskForIdentity = process.platform === 'darwin'

/** Fails when the person cancels, or cannot show who they are. */
export async function confirmIdentity(language: 'en' | 'es'): Promise<void> {
  const prompt = `loomdesk: ${reason[language]}`
  const script = `do shell script "/usr/bin/true" with prompt "${prompt}" with administrator privileges`
  try {
    await promisify(execFile)('/usr/bin/osascript', ['-e', script])
  } catch (error) {
    throw localizedError('Your identity was not confirmed.', 'vault.errors.identity', undefined, error)
  }
}
