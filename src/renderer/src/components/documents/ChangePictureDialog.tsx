/*
 * Collects the output path, crop, size and rotation for a picture and asks the main side to write
 * the result to another path. The number fields are kept as typed text and turned into numbers on
 * each render, so one check can decide whether the form may be sent. When the request succeeds,
 * the dialog closes and hands the path from the answer to its opener. The suggested output path
 * comes from the input path, with a suffix put before the file ending.
 */
import type { DocumentLibrary } from '@loomdesk/ipc/areas/documents'
import { useState } from 'react'
import type { DialogProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { Button, Field, InlineError, Input, Modal, useAttempt } from '../ui/index.ts'

interface ChangePictureDialogProps extends DialogProps {
  library: DocumentLibrary
  path: string
  onCreated(path: string): void
}

/**
 * The order matters: the parsed values are taken apart by position below, with the rotation last.
 */
const fields = ['cropWidth', 'cropHeight', 'width', 'height', 'rotation'] as const

/** Writes a changed copy of a picture. */
export function ChangePictureDialog({ library, path, onCreated, onClose }: ChangePictureDialogProps) {
  const { t } = useTranslation()
  const [outputPath, setOutputPath] = useState(() => nameVariant(path))
  // Holds the raw text, so a half-typed number stays in its field as it was written.
  const [written, setWritten] = useState<Partial<Record<(typeof fields)[number], string>>>({})
  const { isBusy, error, attempt } = useAttempt()
  // Blank text or spaces mean "not given" and yield undefined, while "0" yields 0 and "abc" yields
  // NaN.
  const valueOf = (field: (typeof fields)[number]) => (written[field]?.trim() ? Number(written[field]) : undefined)
  const [cropWidth, cropHeight, width, height, rotate] = fields.map(valueOf)
  // Sides must be whole numbers above zero, which also turns NaN away. A crop needs both sides, so
  // 200 with an empty height blocks the button, but a resize may name one side alone. The rotation
  // may be zero, negative or a fraction.
  const isUsable =
    [cropWidth, cropHeight, width, height].every(
      (side) => side === undefined || (Number.isInteger(side) && side > 0),
    ) &&
    (cropWidth === undefined) === (cropHeight === undefined) &&
    !Number.isNaN(rotate)
  const change = () =>
    attempt(async () => {
      const created = await invoke('documents:image', {
        ...library,
        inputPath: path,
        outputPath: outputPath.trim(),
        ...(cropWidth !== undefined && cropHeight !== undefined && { crop: { width: cropWidth, height: cropHeight } }),
        ...((width !== undefined || height !== undefined) && { resize: { width, height } }),
        ...(rotate !== undefined && { rotate }),
      })
      // Reached when the picture has been written. If the request fails, neither callback runs and
      // the dialog stays open with its input.
      onClose()
      onCreated(created.path)
    })
  const drawField = (field: (typeof fields)[number]) => (
    <Field label={t(`documents.picture.${field}`)} className="min-w-0 flex-1">
      <Input
        inputMode="numeric"
        value={written[field] ?? ''}
        onChange={(event) => setWritten({ ...written, [field]: event.target.value })}
      />
    </Field>
  )
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={t('documents.transform')}
      description={t('documents.picture.hint')}
      footer={
        <>
          <Button variant="secondary" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" form="change-picture" disabled={isBusy || !isUsable || outputPath.trim() === ''}>
            {t('documents.picture.create')}
          </Button>
        </>
      }
    >
      <form
        id="change-picture"
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the window. The
          // submit button stands in the footer, outside the form, and is tied to it by the form's
          // id.
          event.preventDefault()
          void change()
        }}
      >
        <div className="flex gap-3">
          {drawField('cropWidth')}
          {drawField('cropHeight')}
        </div>
        <div className="flex gap-3">
          {drawField('width')}
          {drawField('height')}
          {drawField('rotation')}
        </div>
        <Field label={t('documents.transformOutputPrompt')}>
          <Input value={outputPath} onChange={(event) => setOutputPath(event.target.value)} />
        </Field>
        {error && <InlineError>{error}</InlineError>}
      </form>
    </Modal>
  )
}

/** "a/photo.jpg" becomes "a/photo-variant.jpg". */
export function nameVariant(path: string): string {
  // Matches a last dot with no slash after it, so a dot in a folder name does not count:
  // "a.b/photo" has no ending and becomes "a.b/photo-variant.png".
  const [ending = ''] = /\.[^./]+$/.exec(path) ?? []
  return `${path.slice(0, path.length - ending.length)}-variant${ending || '.png'}`
}
