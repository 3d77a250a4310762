/*
 * Turns a parsed source into a flat list of the names it declares, each with its kind, its
 * zero-based place and the named declaration around it. One recursive walk does it all: the table
 * decides which nodes count, and the walk hands the nearest name down as the container.
 */
import {
  type Declaration,
  getNameOfDeclaration,
  isBindingPattern,
  type Node,
  type SourceFile,
  SyntaxKind,
} from 'typescript/ast'
import type { SourceSymbol } from './analysisProtocol.ts'

const kinds = new Map<SyntaxKind, string>([
  [SyntaxKind.ClassDeclaration, 'class'],
  [SyntaxKind.ClassExpression, 'class'],
  [SyntaxKind.InterfaceDeclaration, 'interface'],
  [SyntaxKind.TypeAliasDeclaration, 'type'],
  [SyntaxKind.EnumDeclaration, 'enum'],
  [SyntaxKind.EnumMember, 'enum member'],
  [SyntaxKind.ModuleDeclaration, 'namespace'],
  [SyntaxKind.FunctionDeclaration, 'function'],
  [SyntaxKind.VariableDeclaration, 'variable'],
  [SyntaxKind.BindingElement, 'variable'],
  [SyntaxKind.MethodDeclaration, 'method'],
  [SyntaxKind.MethodSignature, 'method'],
  [SyntaxKind.PropertyDeclaration, 'property'],
  [SyntaxKind.PropertySignature, 'property'],
  [SyntaxKind.GetAccessor, 'accessor'],
  [SyntaxKind.SetAccessor, 'accessor'],
])

/** What a source declares, down to the members of its classes, but nothing inside of functions. */
export function listDeclarations(source: SourceFile, query = ''): SourceSymbol[] {
  const needle = query.toLowerCase()
  const found: SourceSymbol[] = []
  const visit = (node: Node, container: string | undefined): void => {
    // Function and method bodies are blocks, so their locals stay out. The body of a namespace is
    // a node of another kind and is walked.
    if (node.kind === SyntaxKind.Block) return
    const kind = kinds.get(node.kind)
    const named = kind === undefined ? undefined : getNameOfDeclaration(node as Declaration)
    // A pattern has no name of its own. In `const [left] = [1]`, the declaration adds nothing, and
    // the element inside it adds `left`.
    const name = named && !isBindingPattern(named) ? named.getText(source) : undefined
    // An empty query is part of every name, so it lets all through.
    if (kind !== undefined && named && name?.toLowerCase().includes(needle)) {
      const place = source.getLineAndCharacterOfPosition(named.getStart(source))
      found.push({ name, kind, ...place, ...(container !== undefined && { container }) })
    }
    // The walk goes on below names that do not match: `pur` finds the method `purr` although its
    // class `Cat` is left out.
    node.forEachChild((child) => visit(child, name ?? container))
  }
  visit(source, undefined)
  return found
}
