/*
 * Holds the English and Spanish wording of signing in to a subscription: the steps and buttons,
 * the account line, and the reasons for which a sign-in fails or is needed again. The English
 * object sets the shape, the Spanish one has to match it, and the declaration at the end adds that
 * shape to the Texts of the i18n module.
 */
import type { SignInProblem } from '@loomdesk/ipc/areas/provider'

/**
 * The keys under signInProblem are the values of SignInProblem, and satisfies demands a sentence
 * for each of them and admits no others. They are also addressed as strings, such as
 * signInProblem.ports-taken, so renaming one means changing those places too. Of the sentences for
 * codes, codeDisabled and codeExpired each belong to one error name of the service, while
 * codeFailed covers the remaining names with the same prefix.
 */
const en = {
  signIn: {
    title: 'Account',
    begin: 'Sign in',
    again: 'Try again',
    elsewhere: 'Use a code on another device',
    inBrowser: 'Your browser asks you to sign in. Waiting for your answer…',
    gettingCode: 'Getting a code…',
    enterCode: 'Open this page on any device, sign in, and enter the code:',
    waitingForCode: 'Waiting until you have entered it…',
    notCancelled: 'The sign-in goes on',
    signedInAs: 'Signed in as {{email}}',
    signedIn: 'Signed in',
    notSignedIn: 'Not signed in',
    signOut: 'Sign out',
    notSignedOut: 'You are still signed in',
    messageWaits: 'Your message waits. Sign in, and it is answered.',
    codeDisabled:
      'Your account does not allow codes. Switch them on in the security settings of ChatGPT, or use the browser.',
    codeExpired: 'The code is no longer valid. Get another one.',
    codeFailed: 'The service could not finish the sign-in with a code. Try again, or use the browser.',
    failed: 'The sign-in has failed: {{error}}',
  },
  signInProblem: {
    declined: 'The sign-in was declined in the browser.',
    ended: 'Your sign-in with “{{name}}” has ended.',
    missing: 'You are not signed in to “{{name}}”.',
    'no-browser': 'Your browser could not be opened. Use a code on another device.',
    'ports-taken': 'Other programs use the ports to which the browser comes back. Use a code instead.',
    replaced: 'A later sign-in has taken the place of this one.',
    'timed-out': 'The browser has not come back. Try again.',
    unreachable: 'The service does not answer. Check your connection to the internet.',
    unreadable: 'Your sign-in with “{{name}}” cannot be read on this computer. Sign in again.',
    'unusable-answer': 'The browser has come back without a sign-in. Try again.',
  } satisfies Record<SignInProblem, string>,
}

type SignInTexts = typeof en

/**
 * The type checks the keys but not what stands in double braces. A placeholder such as {{email}}
 * has to be spelled as in English, or its value will not be filled in.
 */
const es: SignInTexts = {
  signIn: {
    title: 'Cuenta',
    begin: 'Iniciar sesión',
    again: 'Reintentar',
    elsewhere: 'Usar un código en otro dispositivo',
    inBrowser: 'Tu navegador te pide que inicies sesión. Esperando tu respuesta…',
    gettingCode: 'Pidiendo un código…',
    enterCode: 'Abre esta página en cualquier dispositivo, inicia sesión y escribe el código:',
    waitingForCode: 'Esperando a que lo escribas…',
    notCancelled: 'El inicio de sesión continúa',
    signedInAs: 'Sesión iniciada como {{email}}',
    signedIn: 'Sesión iniciada',
    notSignedIn: 'Sin iniciar sesión',
    signOut: 'Cerrar sesión',
    notSignedOut: 'La sesión sigue abierta',
    messageWaits: 'Tu mensaje espera. Inicia sesión y tendrá respuesta.',
    codeDisabled: 'Tu cuenta no admite códigos. Actívalos en los ajustes de seguridad de ChatGPT o usa el navegador.',
    codeExpired: 'El código ya no es válido. Pide otro.',
    codeFailed:
      'El servicio no ha podido terminar el inicio de sesión con un código. Inténtalo de nuevo o usa el navegador.',
    failed: 'Ha fallado el inicio de sesión: {{error}}',
  },
  signInProblem: {
    declined: 'El inicio de sesión se ha rechazado en el navegador.',
    ended: 'Tu sesión con «{{name}}» ha terminado.',
    missing: 'No has iniciado sesión en «{{name}}».',
    'no-browser': 'No se ha podido abrir tu navegador. Usa un código en otro dispositivo.',
    'ports-taken': 'Otros programas usan los puertos a los que vuelve el navegador. Usa un código.',
    replaced: 'Otro inicio de sesión posterior ha ocupado el lugar de este.',
    'timed-out': 'El navegador no ha vuelto. Inténtalo de nuevo.',
    unreachable: 'El servicio no responde. Revisa tu conexión a internet.',
    unreadable: 'Tu sesión con «{{name}}» no se puede leer en este equipo. Vuelve a iniciarla.',
    'unusable-answer': 'El navegador ha vuelto sin iniciar sesión. Inténtalo de nuevo.',
  },
}

export default { en, es }

/**
 * This merges with the other declarations of Texts and exists for the type checker only; the
 * sentences themselves travel in the default export. Two merged shapes may not give the same
 * top-level key different types.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends SignInTexts {}
}
