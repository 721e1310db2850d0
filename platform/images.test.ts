import { expect, test } from 'vitest'
import { images, rasterOf, shrink } from './images.ts'

test('smaller pictures are averages, and transparent pixels lend no colour', () => {
  const red = [255, 0, 0, 255]
  const clearBlue = [0, 0, 255, 0]
  const raster = { width: 4, height: 2, rgba: Uint8Array.from([red, red, red, clearBlue, red, red, red, clearBlue].flat()) }
  expect(shrink(raster, 2)).toEqual({ width: 2, height: 1, rgba: Uint8Array.of(255, 0, 0, 255, 255, 0, 0, 127) })
})

test('a picture written as PNG reads back the same; what is no picture is empty', async () => {
  const icon = await images.fromFile('assets/morvane-studio-icon-1024.png')
  const small = icon.resize({ width: 64 })
  expect(icon.size()).toEqual({ width: 1024, height: 1024 })
  const copy = await images.fromPng(small.toPng())
  expect(copy.size()).toEqual({ width: 64, height: 64 })
  expect(Buffer.compare(rasterOf(copy).rgba, rasterOf(small).rgba)).toBe(0)
  expect((await images.fromPng(Buffer.from('text'))).isEmpty()).toBe(true)
  expect((await images.fromFile('/nowhere')).isEmpty()).toBe(true)
})
