/*
 * Checks that sentences written in English or Spanish come out in the language that is set at the
 * moment of the call. The table runs its sentences through both languages. The tests after it
 * cover a sentence that has to be the whole text, and a marked refusal, once intact and once cut
 * off. The language is state that the tests share, so it is set back after each of them.
 */
import { afterEach, expect, test } from 'vitest'
import { setLanguage } from '../../i18n/index.ts'
import { translateEngineText } from './translateEngineText.ts'

// Vitest waits for what is returned here. Without the reset, a row would start in the Spanish of
// the row before and fail its English half.
afterEach(() => setLanguage('en'))

const outside =
  'No se puede leer "/etc/hosts": está fuera del alcance de la sesión (/work/shop). Concede esa carpeta para ampliarlo.'

test.each([
  [
    outside,
    '“/etc/hosts” is outside the folders of the session.',
    '«/etc/hosts» queda fuera de las carpetas de la sesión.',
  ],
  [
    'No se puede escribir "/work/.env": lo impide la regla deny sobre "/work/*" (origen: user).',
    'A rule closes “/work/.env” to the agent: /work/*',
    'Una regla cierra «/work/.env» al agente: /work/*',
  ],
  [
    'Deferred tool "board" is unavailable or disabled.',
    'The tool “board” is not available or switched off.',
    'La herramienta «board» no está disponible o está desactivada.',
  ],
  [
    'Regla de ruta no reconocida: "Leer". Forma esperada: [denegar] Leer(/ruta/**)',
    'A rule looks like “denegar Leer(/folder/**)”.',
    'Una regla tiene esta forma: «denegar Leer(/carpeta/**)».',
  ],
  [
    'Blocked SSRF attempt: http://a.org/b resolves to a private/loopback/link-local address (10.0.0.1)',
    'http://a.org/b is on this machine or in its network, where agents do not read.',
    'http://a.org/b está en este equipo o en su red, donde los agentes no leen.',
  ],
])('what an agent was told reads in the person’s language: %s', async (sentence, english, spanish) => {
  // The prefix has to survive: the sentence is replaced where it stands, inside a longer text.
  expect(translateEngineText(`editor: ${sentence}`)).toBe(`editor: ${english}`)
  await setLanguage('es')
  expect(translateEngineText(`editor: ${sentence}`)).toBe(`editor: ${spanish}`)
})

test('a server that does not answer is told in words', async () => {
  await setLanguage('es')
  // There is no prefix here, since this pattern must match from the first character to the last.
  expect(translateEngineText('fetch failed (ECONNREFUSED)')).toBe('El servidor no responde.')
})

test('a refusal reads as the window says it, and half a mark of one as it stands', async () => {
  const refusal = 'The folder does not exist: /nowhere ⟦i18n:folderChange.missing {"path":"/nowhere"}⟧'
  expect(translateEngineText(refusal)).toBe('There is no folder /nowhere.')
  expect(translateEngineText('Half ⟦i18n:a {⟧')).toBe('Half ⟦i18n:a {⟧')
})
