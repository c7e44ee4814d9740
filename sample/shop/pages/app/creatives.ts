/*
 * Reads the shop's assets and lays them out as tiles, each a link that downloads its file, or
 * shows a notice when there are none. The order is the one the server answers with.
 */
import { el } from './element.js'
import { empty, heading } from './parts.js'
import { read } from './requests.js'
import type { View } from './router.js'

interface Asset {
  id: string
  folder: string
  name: string
  type: string
}

/** The shop's library of pictures and videos, newest first. */
export const showCreatives: View = async ({ signal }) => {
  const { items } = await read<{ items: Asset[] }>('/api/assets', signal)
  // The id forms the address, while the name is what the download is saved as. Pictures load
  // lazily; other types get the word for video instead of a preview.
  const tiles = items.map(({ id, folder, name, type }) => {
    const address = `/uploads/${id}`
    return el(
      'li',
      {},
      el(
        'a',
        { href: address, download: name },
        type.startsWith('image/') ? el('img', { src: address, alt: name, loading: 'lazy' }) : el('span', {}, '영상'),
        el('b', {}, name),
      ),
      el('small', {}, folder),
    )
  })
  return {
    title: '소재함',
    content: [
      heading('소재함', '메시지와 광고에 쓸 그림과 영상이에요. 누르면 내려받아요.'),
      tiles.length > 0
        ? el('ul', { class: 'creatives' }, ...tiles)
        : empty('아직 소재가 없어요', '채팅에서 "수분 크림 사진으로 메시지 소재 만들어줘"라고 부탁해 보세요.'),
    ],
  }
}
