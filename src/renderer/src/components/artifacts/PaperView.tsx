import { HtmlArtifactFrame } from '../documents/HtmlArtifactFrame.tsx'

/** A finished page, as paper on the desk. */
export function PaperView({ html, title }: { html: string; title: string }) {
  return (
    <div className="min-h-0 flex-1 bg-sunken p-3">
      <div className="size-full overflow-hidden rounded-control shadow-float">
        <HtmlArtifactFrame html={html} title={title} />
      </div>
    </div>
  )
}
