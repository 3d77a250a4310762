const en = {
  folderBrowser: {
    title: 'Choose a folder',
    choose: 'Choose “{{name}}”',
    up: 'One folder up',
    home: 'Home folder',
    foldersIn: 'Folders in {{path}}',
    empty: 'No folders inside',
    systemDialog: 'System dialog…',
  },
}

const es: typeof en = {
  folderBrowser: {
    title: 'Elegir una carpeta',
    choose: 'Elegir «{{name}}»',
    up: 'Subir una carpeta',
    home: 'Carpeta personal',
    foldersIn: 'Carpetas en {{path}}',
    empty: 'No contiene carpetas',
    systemDialog: 'Diálogo del sistema…',
  },
}

export default { en, es }

type WorkspaceTexts = typeof en
declare module '../i18n/index.ts' {
  interface Texts extends WorkspaceTexts {}
}
