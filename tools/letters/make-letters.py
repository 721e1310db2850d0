"""Makes fonts for slides out of the system's free ones, with letters as wide as in fonts that decks name and the system lacks.

Argument: the folder that gets them. Those that are newer than all that they are made of stay."""

import multiprocessing
import os
import pathlib
import string
import sys
import unicodedata

try:
    from fontTools.fontBuilder import FontBuilder
    from fontTools.pens.recordingPen import DecomposingRecordingPen
    from fontTools.pens.transformPen import TransformPen
    from fontTools.pens.ttGlyphPen import TTGlyphPen
    from fontTools.ttLib import TTFont
except ImportError:
    sys.exit()  # The set-up has said how to have these. Until then slides are shown in the system's own letters.

FREE_FONTS = pathlib.Path('/usr/share/fonts/truetype')
WIDTHS = pathlib.Path(__file__).with_name('widths.txt')
LETTERS = ''.join(map(chr, [*range(ord(' '), ord('~') + 1), *range(ord('А'), ord('я') + 1)]))
# European letters and punctuation. All else comes from other fonts of the system.
WANTED = {*range(0x530), *range(0x1E00, 0x2190)}
CLOSER = 0.992  # PowerPoint sets letters a little closer than they are wide.
# How much letters are stretched beside the others of their font: what is left is room around them. Mere stems would get fat.
NARROWEST, WIDEST = 0.8, 1.25
STEMS = 'IJj'


def thicken(outline, by):
    """Moves the lines around a letter outwards: it lies to the right of their way."""
    start = 0
    for end in getattr(outline, 'endPtsOfContours', ()):
        line = [complex(*point) for point in outline.coordinates[start : end + 1]]
        ways = [(after - point) / (abs(after - point) or 1) for point, after in zip(line, line[1:] + line[:1])]
        for place, (point, come, go) in enumerate(zip(line, ways[-1:] + ways, ways), start):
            point += 1j * by * (come + go) / max(1 + (come * go.conjugate()).real, 0.5)
            outline.coordinates[place] = round(point.real), round(point.imag)
        start = end + 1


def make_font(path, name, weight, free, height, thicker, widths):
    sources = free, WIDTHS, pathlib.Path(__file__)
    if path.exists() and path.stat().st_mtime > max(source.stat().st_ctime for source in sources):
        return
    font = TTFont(free)
    shapes = font.getGlyphSet()
    glyphs = {letter: glyph for letter, glyph in font.getBestCmap().items() if letter in WANTED}
    units = font['head'].unitsPerEm
    wanted = {letter: CLOSER * int(width) * units / 1000 for letter, width in zip(LETTERS, widths)}
    small = string.ascii_lowercase
    usual = sum(wanted[letter] / shapes[glyphs[ord(letter)]].width for letter in small) / len(small)
    outlines = {'.notdef': TTGlyphPen(None).glyph()}
    sizes = {'.notdef': units}
    for letter, glyph in glyphs.items():
        if glyph in outlines:
            continue
        own = shapes[glyph].width
        # Letters with an accent are as wide as without, and so is a space that keeps words together.
        plain = unicodedata.normalize('NFD', chr(letter).replace('\xa0', ' '))[0]
        sizes[glyph] = wanted.get(plain, own * usual)
        widest = usual if plain in STEMS else WIDEST * usual
        stretch = min(max(sizes[glyph] / own, NARROWEST * usual), widest) if own else usual
        # A "J" that hangs down to its left would stand away from what follows.
        left = (sizes[glyph] - own * stretch) * (1 if plain in 'Jj' else 0.5)
        whole, outline = DecomposingRecordingPen(shapes), TTGlyphPen(None)
        shapes[glyph].draw(whole)
        whole.replay(TransformPen(outline, (stretch, 0, 0, height, left, 0)))
        outlines[glyph] = outline.glyph()
        if thicker:
            thicken(outlines[glyph], thicker * units / 2000)
    made = FontBuilder(units)
    made.setupGlyphOrder([*outlines])
    made.setupCharacterMap(glyphs)
    made.setupGlyf(outlines)
    made.setupHorizontalMetrics({glyph: (round(size), getattr(outlines[glyph], 'xMin', 0)) for glyph, size in sizes.items()})
    # PowerPoint's lines are 1.2 times as high as their letters.
    made.setupHorizontalHeader(ascent=round(0.95 * units), descent=-round(0.25 * units))
    family = f'Wide as {name}'
    made.setupNameTable({'familyName': family, 'styleName': 'Regular', 'psName': f'{family}-{weight}'.replace(' ', '')})
    made.setupOS2(usWeightClass=weight)
    made.setupPost()
    # One that is broken off must not pass for a whole one.
    unfinished = path.with_suffix(f'.{os.getpid()}')
    made.save(unfinished)
    unfinished.rename(path)


def fonts_for(folder):
    for part in WIDTHS.read_text('utf-8').split('\n\n')[1:]:
        title, *faces = part.splitlines()
        name, measures = title.split(': ')
        for weight, face in zip((400, 700), faces * 2):
            free, *widths = face.split()
            free = FREE_FONTS / f'{free}.ttf'
            path = folder / f'{name}-{weight}.ttf'
            if free.exists():
                yield path, name, weight, free, *map(float, measures.split()), widths


if __name__ == '__main__':
    folder = pathlib.Path(sys.argv[1])
    folder.mkdir(parents=True, exist_ok=True)
    fonts = [*fonts_for(folder)]
    for path in {*folder.glob('*.ttf')} - {path for path, *_ in fonts}:
        path.unlink()
    with multiprocessing.Pool() as pool:
        pool.starmap(make_font, fonts)
