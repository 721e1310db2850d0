// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createThumbnailWatchers } from './thumbnail-watchers.ts'

test('the picture of a card can be shown once more, also one that is served by the studio', async () => {
  const pages = '/media/lyr-pdf/frame/talk'
  document.body.innerHTML = `<div id="materialsWorkspacePane">
    <div class="media-item" data-material-id="talk"><img data-material-poster src="${pages}/1?variant=stage"></div>
  </div>`
  const shown = vi.fn<(address: string) => void>()
  createThumbnailWatchers(document).watch('talk', shown)
  await expect.poll(() => shown.mock.calls).toEqual([[`${pages}/1?variant=stage`]])
  document.querySelector('img')?.setAttribute('src', `${pages}/2?variant=stage`)
  await expect.poll(() => shown.mock.lastCall).toEqual([`${pages}/2?variant=stage`])
})
