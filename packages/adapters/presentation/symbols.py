"""Bullets, and signs among letters, that the office would show otherwise."""

import re
import unicodedata
from copy import deepcopy
from xml.etree.ElementTree import Element

from elements import find
from spaces import paragraphs
from tabs import BULLETS


def numbered(first, last, sign):
    """The letters of a font by their numbers, and what is closest to them. Decks name them in two ways."""
    return {chr(page + code): sign for page in (0, 0xF000) for code in range(first, last + 1)}


# The system has the signs of "Symbol", but not by these numbers.
NUMBERED_SIGNS = {
    chr(number): sign
    for first, signs in (
        (0xF021, '!∀#∃%&∋()∗+,−./0123456789:;<=>?≅ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_‾αβχδεφγηιϕκλμνοπθρστυϖωξψζ{|}∼'),
        (0xF0A0, '€ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈…⏐⎯↵ℵℑℜ℘⊗⊕∅∩∪⊃⊇⊄⊂⊆∈∉∠∇®©™∏√⋅¬∧∨⇔⇐⇑⇒⇓◊⟨®©™∑'),
    )
    for number, sign in enumerate(signs, first)
}
# Of fonts that the system lacks: what nothing there takes the place of, and what is closest to it.
LACKING = {
    'Wingdings': numbered(0xA7, 0xA7, '▪'),  # Something does, but stands too high.
    'Courier New': {'o': '○'},  # The same.
    'Wingdings 2': numbered(0x84, 0x96, '•'),
    'Wingdings 3': numbered(0x80, 0xC4, '►'),
    'Symbol': NUMBERED_SIGNS,
}

WIDE_SIGNS = ''.join(map(chr, (code for code in range(0x2300, 0x2C00) if unicodedata.east_asian_width(chr(code)) == 'W')))
RARE_SIGNS = '⏭-⏯⏱⏲⏸-⏺Ⓜ⛈⛏⛑⛓⛩⛰⛱⛴⛷-⛹⤴⤵'  # Only emoji fonts have these.
EMOJI = re.compile(f'[\uFE0F\U0001F000-\U0001FAFF{WIDE_SIGNS}{RARE_SIGNS}]')
SIGN = re.compile(f'(?!{EMOJI.pattern})[⁉ℹ↖-↪⌀-⏿▶◀◻◼☀-➿⬅-⬇](?!\uFE0F)')

# What letters stand for in fonts that the system lacks. Decks number them in two ways.
SIGNS_OF = {
    font: {chr(page + ord(letter)): sign for page in (0, 0xF000) for letter, sign in zip(letters, signs)}
    for font, letters, signs in (('Wingdings 2', 'OPRS', '✗✓☑☒'), ('Wingdings 3', 'pqrstuvwxyz{|}', '▲▼△▽◄►◁▷◣◢◤◥◂▸'))
}
SIGNS_OF |= {'Symbol': NUMBERED_SIGNS, 'Wingdings': {'\uF0E0': '→'}}  # Between Asian letters nothing takes the place of this arrow.


def bullets(part):
    """Each behind what it belongs to."""
    for paragraph in paragraphs(part):
        if (bullet := find(paragraph, 'a:buChar')) is not None:
            yield paragraph, bullet


def boxes_for_bullets(part):
    """"Frame", "Wisp" and others take theirs from fonts that the system lacks."""
    for paragraph, bullet in bullets(part):
        font = find(paragraph, 'a:buFont')
        lacking = LACKING.get('' if font is None else font.get('typeface'), {})
        if bullet.get('char') in lacking:
            font.attrib = {'typeface': 'Arial'}
            bullet.set('char', lacking[bullet.get('char')])
            yield paragraph


def boxes_for_hyphens(part):
    """A bullet that somebody has typed has the letters of its text. The office looks for it in the font of the theme's own bullets."""
    for paragraph, _ in bullets(part):
        if (letters := find(paragraph, 'a:buFontTx')) is not None:
            letters.tag, letters.attrib = 'a:buFont', {'typeface': 'Arial'}
            yield paragraph


def small_bullets(part):
    """One that names no font has the letters of its text, in diagrams and wherever no design names another. The office would take small dots that
    stand too high."""
    texts = [text for text in part.iter('p:sp') if find(text, 'p:nvSpPr', 'p:nvPr', 'p:ph') is None]
    for text in (*texts, *part.iter('dsp:sp')):
        for paragraph, bullet in bullets(text):
            if find(paragraph, 'a:buFont') is None:
                paragraph.insert(list(paragraph).index(bullet), Element('a:buFont', typeface='Arial'))
                yield paragraph


def emoji_for_bullets(part):
    """The office would take the coloured "✔" of an emoji font, and leave a hole in a PDF."""
    for paragraph, bullet in bullets(part):
        if SIGN.fullmatch(bullet.get('char')):
            if find(paragraph, 'a:buFont') is None:
                paragraph.insert(list(paragraph).index(bullet), Element('a:buFont'))
            find(paragraph, 'a:buFont').attrib = {'typeface': 'DejaVu Sans'}
            yield paragraph


def missing_numbers(part):
    """The office doesn't know all kinds of Asian ones, as "一、": lists came without any."""
    for number in part.iter('a:buAutoNum'):
        if re.match('arabic(Db|1|2)|ea1Jpn|hindi', number.get('type')):
            number.set('type', 'arabicPeriod')
            yield number


def numbers_that_go_on(part):
    """Below a line without a bullet PowerPoint counts anew. The office does so where that line has one, be it without a sign."""
    for shape in (*part.iter('p:sp'), *part.iter('a:tc')):
        # Its lines may have bullets without saying so.
        has_bullets = any(part.tag in BULLETS for style in shape.iter('a:lstStyle') for part in style.iter())
        has_design = has_bullets or find(shape, 'p:nvSpPr', 'p:nvPr', 'p:ph') is not None
        is_list = False
        for line in shape.iter('a:p'):
            if (look := find(line, 'a:pPr')) is None:
                look = Element('a:pPr')
            kinds = [part.tag for part in look if part.tag in BULLETS]
            is_list |= 'a:buAutoNum' in kinds
            is_plain = kinds == ['a:buNone'] or not kinds and not has_design
            is_indented = look.get('indent', '' if has_design else '0') != '0'
            if is_list and is_plain and not is_indented and any((letters.text or '').strip() for letters in line.iter('a:t')):
                look[:] = [*(part for part in look if part.tag != 'a:buNone'), Element('a:buChar', char='')]
                line[:] = [look, *(part for part in line if part is not look)]
                yield line


def touching_bullets(part):
    """Decks that were made out of a PDF leave them no room where a second line begins as far left. There the text begins at a tab that nobody typed."""
    for line in part.iter('a:p'):
        look, text = find(line, 'a:pPr'), find(line, 'a:r', 'a:t')
        if None in (text, find(look, 'a:tabLst', 'a:tab')) or (look.get('marL'), look.get('indent')) != ('12700', None):
            continue
        if find(look, 'a:buChar') is not None or find(look, 'a:buAutoNum') is not None:
            text.text = f'\t{text.text}'
            yield line


def high_bullets(part):
    """Those of Google Slides have a size of their own. The office would make them as high as their text, and they touched it."""
    for paragraph in part.iter('a:p'):
        bullet, letters = find(paragraph, 'a:pPr', 'a:buSzPts'), find(paragraph, 'a:r', 'a:rPr')
        if None not in (bullet, letters) and letters.get('sz'):
            share = int(bullet.get('val')) / int(letters.get('sz'))
            bullet.tag, bullet.attrib = 'a:buSzPct', {'val': str(round(100_000 * min(max(0.25, share), 4)))}
            yield paragraph


def unseen_signs(part):
    """The office would take emoji for them. This font has them as letters, in the colour of their text."""
    fonts = 'a:latin', 'a:ea', 'a:cs'
    for paragraph in part.iter('a:p'):
        for run in [run for run in paragraph if run.tag == 'a:r' and SIGN.search(find(run, 'a:t').text or '')]:
            place = list(paragraph).index(run)
            paragraph.remove(run)
            for text in filter(None, re.split(f'({SIGN.pattern})', find(run, 'a:t').text)):
                paragraph.insert(place, piece := deepcopy(run))
                place += 1
                find(piece, 'a:t').text = text
                if SIGN.fullmatch(text):
                    if (letters := find(piece, 'a:rPr')) is None:
                        piece.insert(0, letters := Element('a:rPr'))
                    letters[:] = [look for look in letters if look.tag not in (*fonts, 'a:sym')]
                    letters.extend(Element(font, typeface='DejaVu Sans') for font in fonts)
            yield paragraph


def boxes_for_numbers(part):
    """PowerPoint writes what somebody has inserted, and the arrow that it makes of "-->", by the number that this has in "Symbol" or "Wingdings"."""
    for run in part.iter('a:r'):
        font, text = find(run, 'a:rPr', 'a:sym'), find(run, 'a:t')
        signs = {} if None in (font, text) else SIGNS_OF.get(font.get('typeface'), {})
        for number in signs.keys() & re.findall('[\uF000-\uF0FF]', text.text or '') if signs else ():
            text.text = text.text.replace(number, signs[number])
            yield run


def letters_for_signs(part):
    """Designs draw with them: where "Wingdings 3" has a coloured corner, a "z" stood beside titles."""
    for run in part.iter('a:r'):
        font, text = find(run, 'a:rPr', 'a:latin'), find(run, 'a:t')
        signs = SIGNS_OF.get('' if font is None else font.get('typeface'), {})
        if text is not None and text.text and set(text.text) <= {*signs}:
            text.text = ''.join(signs[letter] for letter in text.text)
            font.attrib = {'typeface': 'DejaVu Sans'}
            yield run
