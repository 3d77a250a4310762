/**
 * Holds the words of dictation in English and Spanish: those for speaking, those for choosing a
 * provider, and a sentence for each failure listed. The English object sets the shape for the
 * rest, as the Spanish one is typed by it and the `Texts` interface is extended with it. The keys
 * under `failures` are spelled like the codes that `dictation.ts` puts into a failed state; a
 * refused microphone, for example, ends there as `permission-denied`.
 */
const en = {
  dictation: {
    speak: 'Speak',
    listening: 'Listening',
    stop: 'Press to stop',
    transcribing: 'Writing down',
    cancel: 'Press to cancel',
    discard: 'Discard',
    chooseProvider: 'Choose a provider',

    command: 'Choose who writes down speech',
    settings: 'Who writes down what you say?',
    settingsHint:
      'What you speak into the composer is sent to this provider, which returns the text. It needs a model for speech, such as “whisper”.',
    manageProviders: 'Model providers',
    noProviders: 'There is no provider yet.',
    asking: 'is being asked',
    reasons: {
      key: 'wants another API key',
      model: 'has no model for speech',
      unreachable: 'does not answer',
    },

    failures: {
      'provider-required': 'The provider that wrote down speech is gone.',
      'unsupported-provider': 'The provider has no model that writes down speech.',
      'credentials-missing': 'The provider has no API key.',
      'credentials-invalid': 'The provider does not accept the API key.',
      'endpoint-invalid': 'The address of the provider is not valid.',
      'audio-invalid': 'The provider cannot read the recording.',
      'audio-too-large': 'The recording is too large for the provider.',
      busy: 'The provider is still writing down something else.',
      cancelled: 'The recording was not written down.',
      timeout: 'The provider took too long to write it down.',
      'service-error': 'The provider did not write it down.',
      'rate-limit': 'The provider takes no more requests for now.',
      'empty-transcript': 'Nothing was heard.',
      'capture-failed': 'The microphone does not work. Is it connected, and free?',
      'permission-denied': 'The microphone is blocked. Allow it in the settings of the system or the browser.',
      unsupported: 'This page cannot use a microphone.',
    },
  },
}

/**
 * The English object is not `as const`, so its type asks for the same keys but takes any string as
 * their value. A key that is left out or misspelled at any depth is therefore a type error:
 * without `failures.busy`, say, this object does not compile. Whether a sentence means the same as
 * the English one is not checked.
 */
const es: typeof en = {
  dictation: {
    speak: 'Hablar',
    listening: 'Escuchando',
    stop: 'Pulsa para terminar',
    transcribing: 'Transcribiendo',
    cancel: 'Pulsa para cancelar',
    discard: 'Descartar',
    chooseProvider: 'Elegir un proveedor',

    command: 'Elegir quién transcribe la voz',
    settings: '¿Quién transcribe lo que dices?',
    settingsHint:
      'Lo que dictas en el mensaje se envía a este proveedor, que devuelve el texto. Necesita un modelo para voz, como «whisper».',
    manageProviders: 'Proveedores de modelos',
    noProviders: 'Todavía no hay ningún proveedor.',
    asking: 'consultando',
    reasons: {
      key: 'pide otra clave de API',
      model: 'no tiene un modelo para voz',
      unreachable: 'no responde',
    },

    failures: {
      'provider-required': 'El proveedor que transcribía la voz ya no existe.',
      'unsupported-provider': 'El proveedor no tiene ningún modelo que transcriba voz.',
      'credentials-missing': 'El proveedor no tiene clave de API.',
      'credentials-invalid': 'El proveedor no acepta la clave de API.',
      'endpoint-invalid': 'La dirección del proveedor no es válida.',
      'audio-invalid': 'El proveedor no puede leer la grabación.',
      'audio-too-large': 'La grabación es demasiado grande para el proveedor.',
      busy: 'El proveedor todavía está transcribiendo otra cosa.',
      cancelled: 'La grabación no se transcribió.',
      timeout: 'El proveedor tardó demasiado en transcribir.',
      'service-error': 'El proveedor no transcribió la grabación.',
      'rate-limit': 'El proveedor no admite más solicitudes por ahora.',
      'empty-transcript': 'No se oyó nada.',
      'capture-failed': 'El micrófono no funciona. ¿Está conectado y libre?',
      'permission-denied': 'El micrófono está bloqueado. Permítelo en los ajustes del sistema o del navegador.',
      unsupported: 'Esta página no puede usar un micrófono.',
    },
  },
}

/**
 * Merges `dictation` into the `Texts` interface of the i18n module. It works as an addition
 * because this file has imports or exports of its own at the top level; without any, the
 * declaration would not extend that module. `Readonly` reaches only the outermost level, so it
 * covers `dictation` itself and not the keys within.
 */
declare module '../../i18n/index.ts' {
  interface Texts extends Readonly<typeof en> {}
}

/**
 * The declaration above exists for the type checker alone. At run time the words leave this file
 * through this export, under the codes of their languages.
 */
export default { en, es }
