/**
 * Holds the words of the set-up check and of safe mode in English and Spanish. Many are found by a
 * key that is put together at run time: the id of a check follows `doctor.checks.`, an action
 * `doctor.cures.`, and an isolated component `doctor.isolated.`. Others are named by markers
 * inside messages, as in `⟦i18n:doctor.noneConfigured⟧`. A search for the full key in the
 * components can therefore come up empty although the text is in use.
 */
const en = {
  doctor: {
    title: 'Set-up',
    command: 'Check the set-up',
    allFine: 'Everything is in order',
    restFine: 'All else is in order',
    wrong: 'Needs attention',
    fine: 'Ready',
    absent: 'Not available on this host',
    checks: {
      runtime: 'Application',
      git: 'Git',
      'git-lfs': 'Git LFS',
      auth: 'Account',
      providers: 'Model providers',
      tools: 'Tools of agents',
      mcp: 'MCP servers',
      ports: 'Local ports',
      'safe-mode': 'Safe mode',
      'large-repository': 'Large repositories and incremental index',
    },
    cures: {
      openAccountSettings: 'Open account settings',
      openProviderSettings: 'Open provider settings',
      openMcpSettings: 'Show the servers',
      repairToolCatalog: 'Install LoomDesk anew to bring it back.',
      checkLoopbackPolicy: 'Let LoomDesk open ports on 127.0.0.1 in the firewall or security program of this computer.',
      turnOffSafeMode: 'Turn safe mode off',
      installGit: 'Get Git',
      installGitLfs: 'Get Git LFS',
    },
    configured: 'Set up: {{count}}',
    noneConfigured: 'Agents need a model, and none is set up.',
    withoutLfs: 'Only repositories with large files need it.',
    unwatchedFolders: 'Changes in {{names}} show after some seconds, as it has too many folders to watch.',
    accountUnverified: 'The account service does not answer.',
    signedOut: 'Nobody is signed in.',
    failingServers: 'Agents cannot use {{names}}.',
    noSearch: 'The program that searches files does not run.',
    withWindow: 'With its window',
    withoutWindow: 'Without a window',
    safeModeHint:
      'Agents work without rules, skills, commands and hooks, yours as well as those of projects, and without plug-ins. It shows whether these cause a problem.',
    safeModeNotice:
      'Safe mode keeps rules, skills, commands and hooks away from agents. Once it is off, they are all listed here again.',
    isolated: { project: 'Project: isolated', plugins: 'Plug-ins: isolated' },
    letIn: 'Let it in again',
    safeModeOn: 'On',
    safeModeOff: 'Off',
    safeModeDamaged:
      'Its setting is damaged. Until it is written anew, agents work without rules, skills, commands and hooks.',
  },
}

/**
 * The type demands every key of the English object but sees only strings in them, so it does not
 * notice a placeholder that is misspelled or left out. `{{count}}` and `{{names}}` have to be
 * written exactly as in English: `Set up: {{count}}` goes with `Configurados: {{count}}`. The
 * order of the words around them is free.
 */
const es: typeof en = {
  doctor: {
    title: 'Instalación',
    command: 'Comprobar la instalación',
    allFine: 'Todo está en orden',
    restFine: 'Lo demás está en orden',
    wrong: 'Requiere atención',
    fine: 'Listo',
    absent: 'No disponible en este equipo',
    checks: {
      runtime: 'Aplicación',
      git: 'Git',
      'git-lfs': 'Git LFS',
      auth: 'Cuenta',
      providers: 'Proveedores de modelos',
      tools: 'Herramientas de los agentes',
      mcp: 'Servidores MCP',
      ports: 'Puertos locales',
      'safe-mode': 'Modo seguro',
      'large-repository': 'Repositorios grandes e índice incremental',
    },
    cures: {
      openAccountSettings: 'Abrir los ajustes de la cuenta',
      openProviderSettings: 'Abrir los ajustes de proveedores',
      openMcpSettings: 'Ver los servidores',
      repairToolCatalog: 'Vuelve a instalar LoomDesk para recuperarlo.',
      checkLoopbackPolicy:
        'Permite que LoomDesk abra puertos en 127.0.0.1 en el cortafuegos o el programa de seguridad de este equipo.',
      turnOffSafeMode: 'Desactivar el modo seguro',
      installGit: 'Obtener Git',
      installGitLfs: 'Obtener Git LFS',
    },
    configured: 'Configurados: {{count}}',
    noneConfigured: 'Los agentes necesitan un modelo y no hay ninguno configurado.',
    withoutLfs: 'Solo lo necesitan los repositorios con archivos grandes.',
    unwatchedFolders:
      'Los cambios en {{names}} se ven tras unos segundos, pues tiene demasiadas carpetas para vigilarlas.',
    accountUnverified: 'El servicio de cuentas no responde.',
    signedOut: 'Nadie ha iniciado sesión.',
    failingServers: 'Los agentes no pueden usar {{names}}.',
    noSearch: 'El programa que busca en los archivos no funciona.',
    withWindow: 'Con su ventana',
    withoutWindow: 'Sin ventana',
    safeModeHint:
      'Los agentes trabajan sin reglas, habilidades, comandos ni hooks, ni tuyos ni de los proyectos, y sin complementos. Así se ve si son la causa de un problema.',
    safeModeNotice:
      'El modo seguro impide que reglas, habilidades, comandos y hooks lleguen a los agentes. Cuando se desactive, volverán a aparecer todos aquí.',
    isolated: { project: 'Proyecto: aislado', plugins: 'Complementos: aislados' },
    letIn: 'Volver a admitirlo',
    safeModeOn: 'Activado',
    safeModeOff: 'Desactivado',
    safeModeDamaged:
      'Su ajuste está dañado. Hasta que se escriba de nuevo, los agentes trabajan sin reglas, habilidades, comandos ni hooks.',
  },
}

/**
 * Both languages leave together under their codes. The declarations below add types only and bring
 * no words into the running program.
 */
export default { en, es }

/**
 * An interface can extend a named type but not a bare `typeof en`, so the type gets a name first.
 * As it is derived from the object, a key added to the English words is known to the type at once,
 * and the Spanish object does not compile until it has the key too.
 */
type DoctorTexts = typeof en
/**
 * The path has to lead to the module that declares `Texts`, seen from this folder. If the file
 * moves, it must change along with it.
 */
declare module '../../i18n/index.ts' {
  // The body is empty because all members come from `DoctorTexts`. It has to be an interface:
  // those of the same name merge, so each file of texts can add its own part, while a second type
  // alias of one name is an error.
  interface Texts extends DoctorTexts {}
}
