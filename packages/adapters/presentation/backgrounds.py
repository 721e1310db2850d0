"""Backgrounds that the office would show otherwise, and large shapes of designs that serve as such."""

import pathlib
import zipfile
import zlib
from contextlib import suppress
from functools import lru_cache
from math import hypot

from com.sun.star.awt import Point, Size
from com.sun.star.awt.GradientStyle import RADIAL
from com.sun.star.drawing.BitmapMode import REPEAT, STRETCH
from com.sun.star.drawing.FillStyle import BITMAP, GRADIENT, SOLID
from com.sun.star.drawing.RectanglePoint import LEFT_TOP

from deck import question, slides_in
from elements import YES, find, percent
from sizes import design_of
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
def hides_design(slide):
    return slide.get('showMasterSp', '1') not in YES


def hide_groups(opened):
    """Slides may show nothing of their design but its background. Groups would stay, and cover that of the slide: they lie on the layer of texts."""
    for number in range(opened.MasterPages.Count):
        design = opened.MasterPages.getByIndex(number)
        for shape in map(design.getByIndex, range(design.Count)):
            shape.LayerName = 'backgroundobjects'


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
    """Pictures take the place of colours that change from one place in all directions. The office would print hundreds of rings, with white
    hairlines between them."""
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


@question
def overhang(part):
    """How far the picture of a background reaches beyond the slide: shares of that at the left, the top, the right and the bottom.
    Nothing where it also leaves a part of that free, which a pattern would fill."""
    background = find(part, 'p:cSld', 'p:bg')
    window = find(background, 'p:bgPr', 'a:blipFill', 'a:stretch', 'a:fillRect')
    sides = [0 if window is None else -percent(window.get(side, '0')) / 100 for side in 'ltrb']
    return None if background is None else sides if min(sides) >= 0 else [0] * 4


def cut(page, left, top, right, bottom):
    """The picture becomes a pattern, of which only one piece can be seen."""
    area, width, height = page.Background, 1 + left + right, 1 + top + bottom
    if getattr(area, 'FillStyle', None) == BITMAP:
        area.FillBitmapMode, area.FillBitmapRectanglePoint = REPEAT, LEFT_TOP
        area.FillBitmapSizeX, area.FillBitmapSizeY = round(page.Width * width), round(page.Height * height)
        area.FillBitmapPositionOffsetX, area.FillBitmapPositionOffsetY = -int(100 * left / width) % 100, -int(100 * top / height) % 100
        page.Background = area


def hang(opened, page, left, top, right, bottom):
    """Live shows forget where the piece is. There the picture lies behind all shapes of the design, and is larger than the slide."""
    if getattr(page.Background, 'FillStyle', None) == BITMAP:
        picture = opened.createInstance('com.sun.star.drawing.GraphicObjectShape')
        page.add(picture)
        picture.Graphic, picture.ZOrder = page.Background.FillBitmap, 0
        picture.setPosition(Point(round(-left * page.Width), round(-top * page.Height)))
        picture.setSize(Size(round((1 + left + right) * page.Width), round((1 + top + bottom) * page.Height)))
        # Pale or partly clear ones lie on white, not on the squeezed one.
        picture.Transparency, picture.FillStyle, picture.FillColor = page.Background.FillTransparence, SOLID, 0xFFFFFF


def parts_of(package, slide):
    """Itself, its layout and their master, as far as it has them."""
    with suppress(Exception):
        yield slide
        yield (layout := design_of(package, slide, 'slideLayouts'))
        yield design_of(package, layout, 'slideMasters')


def keep_proportions(opened, deck, is_live=False):
    """PowerPoint cuts pictures that are wider or higher than slides. The office would squeeze them."""
    if not deck.slides or not any(any(part[overhang] or ()) for part in deck.answers.values()):
        return
    if is_live and any(slide[overhang] for slide in deck.slides):
        return  # Backgrounds of slides lie behind all shapes of their design.
    done = set()
    with zipfile.ZipFile(deck.path) as package:
        for number, slide in zip(range(opened.DrawPages.Count), slides_in(package)):
            parts = [*parts_of(package, slide)]
            owner = next((part for part in parts if part in deck.answers and deck.answers[part][overhang]), slide)
            place = slide if owner == slide else parts[1]  # The office has one master for each layout.
            if any(deck.answers[owner][overhang] or ()) and place not in done:
                done.add(place)
                page = opened.DrawPages.getByIndex(number)
                area, shares = page if owner == slide else page.MasterPage, deck.answers[owner][overhang]
                if is_live:
                    hang(opened, area, *shares)
                else:
                    cut(area, *shares)
