/*
 * Rewrites known sentences inside a text into the language that is set when it is called. A text
 * first goes through the reader of marked refusals, and its result then passes every pattern of
 * the table from top to bottom. The named groups of a pattern become the values of its translation
 * key, so a group must be called what the translation calls its placeholder. Patterns that begin
 * with ^ match only at the start of the whole text, as none has the m flag; the others match
 * anywhere, and g replaces every occurrence.
 */
import { i18n } from '../../i18n/index.ts'
import { translateMessage } from '../../ipc/index.ts'

/**
 * The sentences that the engine is known to write for agents, as conversations keep them. A value ends at a quotation mark:
 * whatever a tool answers is searched fast.
 */
const sentences = [
  [/Ambiguous deferred tool "(?<tool>[^"\n]+)" resolves to (?<options>.+)\./g, 'tool.errorAmbiguous'],
  [/Ambiguous deferred tool "(?<tool>[^"\n]+)" has duplicate executable names\./g, 'tool.errorDuplicate'],
  [/Deferred tool "(?<tool>[^"\n]+)" is unavailable or disabled\./g, 'tool.errorUnavailable'],
  [/Ambiguous deferred tool "(?<tool>[^"\n]+)" cannot be loaded\./g, 'tool.errorCannotLoad'],
  [/limit must be at most 32; use offset to read the next page\./g, 'tool.errorLimit'],
  [/Too small: expected string to have >=1 characters/g, 'tool.errorEmptyName'],
  [
    /No se puede (?:leer|escribir) "(?<path>[^"\n]+)": está fuera del alcance de la sesión \([^"\n]*\)\. Concede esa carpeta para ampliarlo\./g,
    'tool.errorOutside',
  ],
  [
    /No se puede (?:leer|escribir) "(?<path>[^"\n]+)": lo prohíbe una regla del proyecto \((?<rule>[^"\n]+)\), que esta sesión no puede soltar\./g,
    'tool.errorRule',
  ],
  [
    /No se puede (?:leer|escribir) "(?<path>[^"\n]+)": lo impide la regla \w+ sobre "(?<rule>[^"\n]+)" \(origen: \w+\)\./g,
    'tool.errorRule',
  ],
  [
    /No se puede escribir "(?<path>[^"\n]+)": la escritura nunca llega más lejos que la lectura, y esa ruta está fuera del alcance de lectura\. Amplía primero la lectura\./g,
    'tool.errorUnreadable',
  ],
  [
    /(?:No hay un|El shell PowerShell configurado no es un) runtime [^;"\n]+; el ejecutor de comandos no está disponible/g,
    'tool.errorPowerShell',
  ],
  [/Regla de ruta no reconocida: "[^\n]+"\. Forma esperada: \[denegar\] Leer\(\/ruta\/\*\*\)/g, 'pathRule.form'],
  [/Tipo de acceso no reconocido en "[^\n]+": usa Leer, Escribir o Todo/g, 'pathRule.kind'],
  [/Acción no reconocida en "[^\n]+": usa permitir, preguntar o denegar/g, 'pathRule.action'],
  [/Un patrón de ruta no puede estar vacío/g, 'pathRule.empty'],
  [/Un patrón de ruta debe ser absoluto: "[^\n]*"/g, 'pathRule.relative'],
  [
    /El paso "(?<step>[^"\n]+)" no ha dicho cuántos \S+ ha gastado, y el workflow "[^\n]+" tiene un tope de \S+ por ejecución\. Un tope que no se puede medir no es un tope\./g,
    'workflows.unmeasured',
  ],
  [/Condición de workflow no permitida: "(?<condition>[^"\n]*)"\. Usa always, [^\n]+/g, 'workflows.condition'],
  [/^Error fetching web content:/g, 'tool.errorFetching'],
  [/Blocked SSRF attempt: \S+ could not resolve hostname "(?<site>[^"\n]+)" \([^"\n]*\)/g, 'tool.errorNoSite'],
  [/Blocked SSRF attempt: (?<site>\S+) (?:targets localhost|resolves to a private)[^"\n)]*\)/g, 'tool.errorOwnNetwork'],
  [/^denied by user$/g, 'tool.errorDenied'],
  [/^fetch failed(?: \(\w+\))?$/g, 'common.noAnswer'],
  [/^MCP process exited for "[^"\n]*" \(code=\w+, signal=\w+\)\./g, 'mcp.ended'],
  [/^The application was closed while the agent worked\.$/g, 'agents.closed'],
  [/^The agent reached its limit of steps before it had finished\.$/g, 'agents.stepLimit'],
  [
    /^The agent was stopped before it had finished, since it repeated itself or failed again and again\.$/g,
    'agents.mistakeLimit',
  ],
  [/^Tool "[^"\n]+" was stopped before it finished\. What it did until then is not undone\.$/g, 'tool.errorStopped'],
  [/^Tool "[^"\n]+" was not run, because the run ended before\.$/g, 'tool.errorUnrun'],
  [/La pregunta expiró sin respuesta/g, 'tool.errorQuestionExpired'],
  [/la sesión ya no está activa/g, 'tool.errorSessionEnded'],
  [/La pregunta se canceló porque el turno se detuvo/g, 'tool.errorQuestionCancelled'],
  [/^The plan is used up for now\.$/g, 'turnError.planUsedUp'],
  [/The connection was closed before the answer was complete\./g, 'turnError.cutShort'],
  [/The provider withheld the answer: its content filter refused it\./g, 'turnError.filtered'],
  [/The request timed out: the provider said nothing for (?<seconds>[\d.]+) seconds\./g, 'turnError.silent'],
  [
    /Gateway request exceeds model context window: estimated (?<tokens>\d+) tokens, reserve \d+, context (?<window>\d+)\./g,
    'turnError.tooLong',
  ],
  [/maximum consecutive mistakes reached \((?<limit>\d+)\)/g, 'turnError.mistakes'],
  [
    /The session has reached its spend limit of \$(?<limit>[\d.]+)\. Raise the limit to go on\./g,
    'sessionRefusal.spendLimit',
  ],
  [/The model failed without giving a reason\./g, 'turnError.noReason'],
  [/The model wrote no usable summary \([\w-]+\)\./g, 'turnError.noSummary'],
  // Why a task of a plan is blocked that several agents share.
  [
    /^(?:Ultra agent returned no (?:complete )?JSON verdict at the end of its reply|The agent has ended without a valid verdict):/g,
    'blockedTask.noVerdict',
  ],
  [/^The review requested changes (?<limit>\d+) times without converging\. The last ones:/g, 'blockedTask.rounds'],
  [/^The copy with the work on this task is gone:/g, 'blockedTask.copyGone'],
  [/^Git is too old to bring the work to your branch\. Install version [\d.]+ or a later one\./g, 'blockedTask.oldGit'],
  [/^The user has stopped the agent\./g, 'blockedTask.stopped'],
  [
    /^Task (?:definition or owned paths changed after the assignment was created; regenerate the assignment|"[^"\n]+" changed after review; it cannot be completed)\./g,
    'blockedTask.changed',
  ],
  [/^Invalid owned path "(?<path>[^"\n]*)"; [^\n]+/g, 'blockedTask.path'],
  [/^Ultra task "[^"\n]+" status is pinned; [^\n]+/g, 'blockedTask.pinned'],
  [/^No capable agent can work on this task\./g, 'blockedTask.noAgent'],
  [/^Unknown capable agent "(?<agent>[^"\n]+)"\. [^\n]+/g, 'blockedTask.unknownAgent'],
  [/^Agent "(?<agent>[^"\n]+)" (?:has no provider\/model|uses unavailable model "[^"\n]*")\./g, 'blockedTask.noModel'],
  [
    /^Task model "(?<model>[^"\n]+)" for agent "[^"\n]+" is not an available model id\. [^\n]+/g,
    'blockedTask.unknownModel',
  ],
  [/^Ultra cannot compare cost: pricing is missing for agent "(?<agent>[^"\n]+)"\./g, 'blockedTask.noPrice'],
  [/^Subagent delegation is disabled for this model\. Do this part yourself\./g, 'review.agentsDisabled'],
  [/^RaridAzevu requires measured agent speed\. [^\n]+/g, 'blockedTask.noSpeed'],
] as const

/**
 * The names of the groups that the patterns capture. They are optional because a pattern fills
 * only its own few, such as `tokens` and `window` for a request that is too long. The compiler
 * does not compare this list with the patterns, since the arguments of a replacer are typed `any`:
 * a new group name has to be added here by hand.
 */
type Values = {
  [
    Name in
      | 'agent'
      | 'condition'
      | 'limit'
      | 'model'
      | 'options'
      | 'path'
      | 'rule'
      | 'seconds'
      | 'site'
      | 'step'
      | 'tokens'
      | 'tool'
      | 'window'
  ]?: string
}

/** Puts the known sentences of a text into the person's language. What is not known stays as it is. */
export function translateEngineText(text: string): string {
  // Each step works on the result of the one before, so the order of the table counts: a later
  // pattern also sees what earlier ones have put in. For example, "spend limit of $2.50. Raise the
  // limit to go on." gives `limit` "2.50", because the group hands back the full stop that ends
  // the sentence. What lies outside a match stays, such as the details after "Error fetching web
  // content:". The patterns can be shared between calls despite their g flag, as `replace` starts
  // them from the beginning each time. A function as the replacement also keeps a "$" in a path or
  // value literal.
  return sentences.reduce(
    (translated, [sentence, key]) =>
      translated.replace(sentence, (...match) => {
        // The named groups come last, where there are any.
        const values: Values | string = match.at(-1)
        // A replacer receives the match, its groups, the offset, the whole text and, only if the
        // pattern has named groups, an object with them. For "fetch failed (ECONNREFUSED)" the
        // last argument is therefore the text itself, a string, and the translation gets no
        // values. For a pattern with `tool` it is an object like { tool: "board" }.
        return i18n.t(key, typeof values === 'string' ? {} : values)
      }),
    readRefusal(text),
  )
}

/**
 * Runs ahead of the table, so that a mark is read before any pattern can change the text within
 * it. The test shows the effect: the sentence about /nowhere and its mark together become "There
 * is no folder /nowhere."
 */
function readRefusal(text: string): string {
  try {
    // A throw here must not reach the caller, who would then have no text to show at all. The text
    // goes on unchanged to the table instead, so known sentences next to a broken mark are still
    // translated.
    return translateMessage(text)
  } catch {
    // A tool may write anything, also half a mark.
    return text
  }
}
