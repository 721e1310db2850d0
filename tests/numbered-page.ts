import type { TestPage } from './frame-desk.ts'

/**
 * Counts its pictures. The number is written as sixteen squares, once at the top and once at the bottom: a torn picture shows
 * two.
 */
export const NUMBERED_PAGE: TestPage = {
  html: `<div id="top"></div><canvas id="bottom" width="640" height="40" style="position:absolute;left:0;top:680px"></canvas>
<div style="position:absolute;left:700px;top:0;width:100px;height:100px;background:rgb(255 0 0 / 50%)"></div>`,
  script: `
const squares = Array.from({ length: 16 }, (_, bit) => {
  const square = document.createElement('div')
  square.style.cssText = 'position:absolute;width:40px;height:40px;top:0;left:' + bit * 40 + 'px'
  document.getElementById('top').append(square)
  return square
})
const bottom = document.getElementById('bottom').getContext('2d')
let number = 0
function show() {
  requestAnimationFrame(show)
  number++
  squares.forEach((square, bit) => {
    const colour = number >> bit & 1 ? '#fff' : '#000'
    square.style.background = colour
    bottom.fillStyle = colour
    bottom.fillRect(bit * 40, 0, 40, 40)
  })
}
show()`,
}
