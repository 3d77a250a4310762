import type { DiffLine } from '../chat/chatEvent.ts'

export interface DiffFile {
  file: string
  additions: number
  deletions: number
  lines: DiffLine[]
  /** Where in the lines each part begins that follows others of the file. */
  hunks: number[]
}

const HUNK = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/

/** Reads what git prints about changed files. The header of each part says how many lines follow, whatever these look like. */
export function parseUnifiedDiff(text: string): DiffFile[] {
  const files: DiffFile[] = []
  let file: DiffFile | undefined
  let [oldLine, newLine, oldLeft, newLeft] = [0, 0, 0, 0]
  for (const line of text.split('\n')) {
    if (file && (oldLeft > 0 || newLeft > 0)) {
      const content = line.slice(1)
      if (line.startsWith('\\')) continue
      if (line.startsWith('+')) {
        file.lines.push({ type: 'add', text: content, newLine: newLine++ })
        file.additions++
        newLeft--
      } else if (line.startsWith('-')) {
        file.lines.push({ type: 'del', text: content, oldLine: oldLine++ })
        file.deletions++
        oldLeft--
      } else {
        // Git can leave out the blank before an empty line.
        file.lines.push({ type: 'context', text: content, oldLine: oldLine++, newLine: newLine++ })
        oldLeft--
        newLeft--
      }
      continue
    }
    if (line.startsWith('diff --git ')) {
      file = { file: readHeader(line.slice('diff --git '.length)), additions: 0, deletions: 0, lines: [], hunks: [] }
      files.push(file)
      continue
    }
    const hunk = HUNK.exec(line)
    if (!file || !hunk) continue
    oldLine = Number(hunk[1])
    newLine = Number(hunk[3])
    oldLeft = Number(hunk[2] ?? 1)
    newLeft = Number(hunk[4] ?? 1)
    file.hunks.push(file.lines.length)
  }
  return files
}

/** The new name of the file. Git puts names with unusual characters in quotation marks. */
function readHeader(names: string): string {
  const quoted = /"b\/((?:[^"\\]|\\.)*)"$/.exec(names)
  if (quoted) return unquote(quoted[1] ?? '')
  const length = (names.length - 'a/ b/'.length) / 2
  const name = names.slice(-length)
  // A name may itself contain " b/". Unless the file was renamed, it stands there twice.
  return length > 0 && names === `a/${name} b/${name}` ? name : names.slice(names.indexOf(' b/') + ' b/'.length)
}

const escapes: Readonly<Record<string, number>> = { a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13 }

function unquote(name: string): string {
  return name.replaceAll(/(?:\\(?:[0-7]{3}|.))+/g, (run) => {
    const bytes = [...run.matchAll(/\\([0-7]{3}|.)/g)].map(([, code = '']) =>
      code.length === 3 ? Number.parseInt(code, 8) : (escapes[code] ?? code.charCodeAt(0)),
    )
    return new TextDecoder().decode(new Uint8Array(bytes))
  })
}
