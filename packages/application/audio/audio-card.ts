/** What displays show of a material that is only heard. */
export function audioCard(name = ''): string {
  const shown = name.replace(/[<>&]/g, '')
  const line = (y: number, size: number, more: string, text: string) =>
    `<text x="50%" y="${y}%" text-anchor="middle" font-family="sans-serif" font-size="${size}" ${more}>${text}</text>`
  const svg = [
    '<svg xmlns="http://www.w3.org/2000/svg" width="1920" height="1080" viewBox="0 0 1920 1080">',
    '<rect width="100%" height="100%" fill="#050608"/>',
    line(shown === '' ? 52 : 47, 86, 'font-weight="700" fill="#b54cff"', 'AUDIO'),
    line(57, 38, 'fill="#ffffff"', shown),
    '</svg>',
  ]
  return `data:image/svg+xml,${encodeURIComponent(svg.join(''))}`
}
