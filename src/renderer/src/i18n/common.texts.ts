const en = {
  common: {
    back: 'Back',
    cancel: 'Cancel',
    close: 'Close',
    confirm: 'Confirm',
    copied: 'Copied',
    copy: 'Copy',
    delete: 'Delete',
    dismiss: 'Dismiss',
    done: 'Done',
    loading: 'Loading…',
    retry: 'Try again',
    save: 'Save',
  },
}

// Its type makes sure that both languages have the same keys.
const es: typeof en = {
  common: {
    back: 'Atrás',
    cancel: 'Cancelar',
    close: 'Cerrar',
    confirm: 'Confirmar',
    copied: 'Copiado',
    copy: 'Copiar',
    delete: 'Eliminar',
    dismiss: 'Descartar',
    done: 'Listo',
    loading: 'Cargando…',
    retry: 'Reintentar',
    save: 'Guardar',
  },
}

export default { en, es }

type CommonTexts = typeof en
declare module './index.ts' {
  interface Texts extends CommonTexts {}
}
