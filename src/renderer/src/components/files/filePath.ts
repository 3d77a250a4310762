import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'

/** The name of a file and the folders in which it lies, for people: hidden characters cannot make a program look like a text. */
export function splitPath(path: string): { name: string; folder: string } {
  const end = path.lastIndexOf('/')
  return {
    name: showHiddenCharacters(path.slice(end + 1)),
    folder: showHiddenCharacters(path.slice(0, Math.max(0, end))),
  }
}
