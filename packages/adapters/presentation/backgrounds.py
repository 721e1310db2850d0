"""Backgrounds whose colour changes from one place in all directions, and large shapes of designs that serve as such. The office would print
hundreds of rings, with white hairlines between them."""

import pathlib
import zlib
from functools import lru_cache
from math import hypot

from com.sun.star.awt.GradientStyle import RADIAL
from com.sun.star.drawing.BitmapMode import STRETCH
from com.sun.star.drawing.FillStyle import BITMAP, GRADIENT

from deck import question
from elements import find
from steering import create, folder, values

WIDTH = 640  # Its colour changes so slowly that nobody sees larger dots.


def chunk(kind, content):
    return len(content).to_bytes(4, 'big') + kind + content + zlib.crc32(kind + content).to_bytes(4, 'big')


@lru_cache(maxsize=8)
def distances(x, y, height, border):
    """Of all dots from the place, up to 255. Many slides share them, in other colours."""
    end = max(1, hypot(max(x, WIDTH - x), max(y, height - y)) * (1 - border / 100))
    return zlib.compress(b''.join(b'\0' + bytes(min(255, int(255 * hypot(column - x, row - y) / end)) for column in range(WIDTH)) for row in range(height)))


def paint(inner, outer, x, y, height, border):
    """A picture that has the outer colour in the corner that is farthest from the place, as PowerPoint does, and in a border around that."""
    ends = list(zip(inner.to_bytes(3, 'big'), outer.to_bytes(3, 'big')))
    colours = bytes(round(first + (last - first) * step / 255) for step in range(256) for first, last in ends)
    dots = distances(x, y, height, border)
    size = WIDTH.to_bytes(4, 'big') + height.to_bytes(4, 'big')
    picture = pathlib.Path(folder, 'background.png')
    picture.write_bytes(
        b'\x89PNG\r\n\x1a\n' + chunk(b'IHDR', size + b'\x08\3\0\0\0') + chunk(b'PLTE', colours) + chunk(b'IDAT', dots) + chunk(b'IEND', b'')
    )
    return create('com.sun.star.graphic.GraphicProvider').queryGraphic(values(URL=picture.as_uri()))


@question
def may_have_light(slide):
    """In a background of its own, where that is no plain colour or picture. Most have that of their master."""
    own = find(slide, 'p:cSld', 'p:bg')
    return find(own, 'p:bgRef') is not None or find(own, 'p:bgPr', 'a:gradFill', 'a:path') is not None


def light_on(area, width, height):
    """What `paint` needs to know of it, if there is one."""
    if getattr(area, 'FillStyle', None) != GRADIENT or area.FillGradient.Style != RADIAL:
        return None
    light, height = area.FillGradient, round(WIDTH * height / width)
    inner, outer = (colour & 0xFFFFFF for colour in (light.EndColor, light.StartColor))  # One that the deck does not tell is -1.
    return inner, outer, WIDTH * light.XOffset // 100, height * light.YOffset // 100, height, light.Border


def large_shapes(page):
    """Those that take a fifth of it. On smaller ones nobody sees the hairlines."""
    shapes = map(page.getByIndex, range(page.Count))
    return [shape for shape in shapes if 5 * shape.Size.Width * shape.Size.Height > page.Width * page.Height]


def keep_smooth(opened, slides):
    """Pictures take the place of such colours."""
    bitmaps = opened.createInstance('com.sun.star.drawing.BitmapTable')
    designs = [opened.MasterPages.getByIndex(number) for number in range(opened.MasterPages.Count)]
    names = {}  # Of the pictures. Without one they would not be drawn.

    def fill(area, light):
        if light not in names:
            names[light] = f'light {len(names)}'
            bitmaps.insertByName(names[light], paint(*light))
        area.FillStyle, area.FillBitmapName, area.FillBitmapMode = BITMAP, names[light], STRETCH
        return area

    for page in [*designs, *slides]:
        if light := light_on(page.Background, page.Width, page.Height):
            page.Background = fill(opened.createInstance('com.sun.star.drawing.Background'), light)
    for shape in (shape for design in designs for shape in large_shapes(design)):
        if light := light_on(shape, shape.Size.Width, shape.Size.Height):
            fill(shape, light)
