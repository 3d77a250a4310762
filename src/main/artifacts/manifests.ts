import { z } from 'zod'

/** A plain file name with an extension. */
export const ArtifactAssetName = z
  .string()
  .max(200)
  .regex(/^[\w-]+(?:\.[\w-]+)+$/, 'An asset is called like "logo.png", with letters, digits, ".", "_" and "-"')

const Owner = z.discriminatedUnion('tipo', [
  z.looseObject({ tipo: z.literal('sesion'), sessionId: z.string(), projectId: z.string().nullable() }),
  /** Knows the session that the artifact came from, for its way back. */
  z.looseObject({ tipo: z.literal('proyecto'), projectId: z.string(), sessionId: z.string() }),
])
export type ManifestOwner = z.infer<typeof Owner>

/** What a newer version has added to a manifest stays in it. Times are ISO 8601. */
export const ArtifactManifestSchema = z.looseObject({
  version: z.literal(1),
  id: z.string().min(1),
  titulo: z.string(),
  dueño: Owner,
  diseño: z.string().nullable(),
  categoria: z.string().nullable(),
  exportaciones: z.array(z.string()),
  creadoPor: z.string(),
  creado: z.string(),
})
export type ArtifactManifest = z.infer<typeof ArtifactManifestSchema>

export const DesignManifestSchema = z.looseObject({
  version: z.literal(1),
  id: z.string().min(1),
  nombre: z.string(),
  ambito: z.looseObject({
    tipo: z.enum(['global', 'carpeta', 'proyecto', 'sesion']),
    folderPath: z.string().optional(),
    projectId: z.string().optional(),
    sessionId: z.string().optional(),
  }),
  porDefecto: z.boolean(),
  creado: z.string(),
  actualizado: z.string(),
})
export type DesignManifest = z.infer<typeof DesignManifestSchema>
