import type { ArtifactAppearance } from '@loomdesk/ipc/areas/artifacts'
import { pickAssets } from '../layouts/index.ts'
import { withDesignColor } from './designColor.ts'
import type { DesignStore } from './designStore.ts'
import type { ArtifactParts, Layout } from './packages.ts'

/** Gives an artifact another look. The artifact has its own copy of the design from then on. */
export async function changeAppearance(
  parts: ArtifactParts,
  { designId, color }: ArtifactAppearance,
  designs: DesignStore,
): Promise<ArtifactParts> {
  if (designId === undefined) return { ...parts, styles: withDesignColor(parts.styles, color) }
  const { parts: design } = await designs.read(designId)
  return {
    manifest: { ...parts.manifest, diseño: designId },
    content: parts.content,
    template: design.template,
    styles: withDesignColor(design.styles, color),
    assets: addAssetsOf(parts, design),
  }
}

/** What the content shows, besides all that belongs to the layout. */
export function addAssetsOf({ content, assets }: Pick<ArtifactParts, 'content' | 'assets'>, layout: Layout) {
  return new Map([...pickAssets(content, assets), ...layout.assets])
}

/** Shows a design for which there is no text yet. */
export const DESIGN_SAMPLE_CONTENT = `
<h2>Lorem ipsum</h2>
<p>Lorem ipsum dolor sit amet, <a href="#table">consectetur</a> adipiscing elit, sed do eiusmod tempor incididunt ut labore
et dolore magna aliqua. <strong>Ut enim ad minim veniam</strong>, quis nostrud exercitation ullamco laboris.</p>
<ul><li>Duis aute irure dolor</li><li>Excepteur sint occaecat</li><li>Sunt in culpa qui officia</li></ul>
<blockquote>Sed ut perspiciatis unde omnis iste natus error sit voluptatem.</blockquote>
<h3 id="table">Nemo enim ipsam</h3>
<table>
<thead><tr><th>Lorem</th><th>Ipsum</th><th>Dolor</th></tr></thead>
<tbody><tr><td>Amet</td><td>12</td><td>34</td></tr><tr><td>Elit</td><td>56</td><td>78</td></tr></tbody>
</table>
<p>Neque porro quisquam est, qui dolorem ipsum quia dolor sit amet, consectetur, adipisci velit.</p>
`
