"""Letters for fonts that decks name and the system lacks. With wider or narrower ones lines break anew, and all below them moves."""

import pathlib

# The build makes some out of free ones, each in a file with the name of the font that it is as wide as. The build's folder lies somewhere
# above, also when a test starts the office from its sources.
MADE_FONTS = [parent / 'build/letters' for parent in pathlib.Path(__file__).parents]
MADE = sorted({path.stem.split('-')[0] for folder in MADE_FONTS for path in folder.glob('*.ttf')})
# Their Asian letters the system has by another name, which would make lines of Latin ones higher. Only those are made: to look for each
# Asian letter in a font that lacks it would take the office twice as long.
LANGUAGES = 'CJK', 'HK', 'JP', 'KR', 'SC', 'TC'
ONLY_LATIN = {
    'DengXian': ('等线',),
    'Microsoft YaHei': ('微软雅黑',),
    'Source Han Sans': ('思源黑', '源ノ角', '본고딕', *(f'Noto Sans {name}' for name in LANGUAGES)),
    'Source Han Serif': ('思源宋', '源ノ明', '본명조', *(f'Noto Serif {name}' for name in LANGUAGES)),
    'Source Sans': (),  # Chinese decks from Google have it for all letters.
}
# Others are made with most of their Asian letters. Decks know them by these names.
ASIAN_NAMES = {'맑은 고딕': 'Malgun Gothic', 'ＭＳ Ｐゴシック': 'MS PGothic', 'BIZ UDPゴシック': 'BIZ UDPGothic'}
# Some systems have the first ones without Hebrew and Vietnamese letters.
MORE_LETTERS = {'Liberation Sans': 'Arial', 'Liberation Serif': 'Times New Roman'}
# Fonts for titles, whose names don't say that they are narrow.
NARROW = 'Anton', 'Bebas', 'Haettenschweiler', 'Niagara', 'Onyx', 'Oswald', 'Playbill'
# Those for code: all that they have is equally wide.
LIKE_DEJAVU = ' Console', 'Menlo', 'Sans Typewriter'
LIKE_ROBOTO = ' Code', ' Mono', 'Monaco'
FIXED_WIDTH = 'Consolas', 'Courier', *LIKE_DEJAVU, *LIKE_ROBOTO
# Only some decks tell, as "panose", that a font has serifs, and the office doesn't listen.
WITH_LATIN_SERIFS = (
    *('Baskerville', 'Bell MT', 'Bembo', 'Bodoni', 'Californian', 'Caslon', 'Centaur', 'Dante', 'Didot', 'Footlight', 'FrankRuehl', 'Goudy'),
    *('High Tower', 'Minion', 'Mongolian Baiti', 'Perpetua', 'Sabon', 'Sagona', 'Sylfaen', 'Walbaum'),
)
# The system has none of these, known by a part of their names. It would take wider letters for them, mere signs for "Impact", and
# for code letters that don't stand below each other. Where two parts fit, the later counts.
CLOSEST = {
    ' Serif': 'Liberation Serif',
    'Sans Serif': 'Liberation Sans',
    # As wide, also for "Calibri (Body)". PowerPoint takes it for the others, too: texts from web pages name them.
    **dict.fromkeys(('Calibri', '-apple-system', 'Google Sans', 'Söhne', 'ui-sans-serif'), 'Carlito'),
    **dict.fromkeys(('Calisto MT', 'Sitka'), 'Caladea'),
    **dict.fromkeys(('Book Antiqua', 'Playfair', 'PT Serif', 'Source Serif'), 'P052'),
    'Monotype Corsiva': 'Z003',
    **dict.fromkeys(WITH_LATIN_SERIFS, 'Liberation Serif'),
    **dict.fromkeys(('Comic Sans', 'Impact'), 'Liberation Sans'),  # Where none could be made.
    **{name: f'Wide as {name}' for name in MADE if ' Cond' not in name and name not in (*ONLY_LATIN, *MORE_LETTERS.values())},
    **{name: f'Wide as {other}' for name, other in ASIAN_NAMES.items()},
    'Wide as Malgun Gothic': 'Noto Sans CJK KR',  # The first has no "■" and "「".
    'Century Schoolbook': 'C059',  # Unlike "Century" it has bold letters of its own, which are wider.
    'Lucida Grande': 'Wide as Lucida Sans',
    **dict.fromkeys(('Angsana', 'Browallia', 'TH Sarabun'), 'Wide as Cordia'),
    'Wide as Cordia': 'Wide as Cordia Thai',  # The first has only Latin ones.
    'Twentieth Century': 'Wide as Tw Cen',
    **dict.fromkeys(('Cond', 'Compressed', ' Narrow'), 'Liberation Sans Narrow'),
    'Aptos Narrow': 'Carlito',  # Tables from Excel have it.
    'Aptos Serif': 'Liberation Serif',
    **{name: f'Wide as {name}' for name in MADE if ' Cond' in name},
    **dict.fromkeys(NARROW, 'Wide as DIN Condensed'),
    **dict.fromkeys(LIKE_ROBOTO, 'Wide as Roboto Mono'),
    'Wide as Roboto Mono': 'DejaVu Sans Mono',  # The first has no arrows and lines.
    'Wide as Courier New': 'Liberation Mono',  # Nor has this.
    **dict.fromkeys(LIKE_DEJAVU, 'DejaVu Sans Mono'),
}
# Asian fonts with serifs, or close to these. The system knows few of them by the names that decks have for them.
WITH_SERIFS = (
    *('宋', '楷', 'Song', 'Kaiti', '明朝', 'Mincho', '明體', 'MingLiU', 'DFKai'),
    *('바탕', '명조', '궁서', 'Batang', 'Gungsuh', 'Han Serif', 'Noto Serif'),
)
# Latin letters and digits are half as wide as all others in these. The system would take much wider ones.
HALF_WIDE = (
    *('黑体', '宋体', '新宋体', '楷体', '楷体_GB2312', '仿宋', '仿宋_GB2312', '隶书', '幼圆', 'SimHei', 'SimSun', 'NSimSun', 'KaiTi', 'FangSong'),
    *('ＭＳ ゴシック', 'ＭＳ 明朝', 'MS Gothic', 'MS Mincho', '細明體', 'MingLiU'),
)
HEAVY = (
    *(' Black', 'Bold', ' Demi', ' Heavy', 'Impact'),
    *('HY견고딕', 'HY헤드라인', '휴먼둥근헤드라인', '휴먼모음', '創英角', '粗黑', '大黑', '琥珀'),  # For titles.
)


def font_rules():
    """Letters as wide as those that a deck names. The system's own choice is so wide that lines break anew and leave their frames."""
    # The system has "Noto Serif JP" and its like by other names, with blanks and a "…" of their own.
    asian_serifs = 'Han Serif', *ONLY_LATIN['Source Han Serif']
    none_of_these = ''.join(f'<test name="family" qual="all" compare="not_contains"><string>{name}</string></test>' for name in asian_serifs)
    # What the first one lacks PowerPoint takes from "Calibri".
    closest = (
        f'<match><test name="family" compare="contains"><string>{part}</string></test>{none_of_these if part == " Serif" else ""}'
        f'<edit name="family" mode="append" binding="same"><string>{other}</string><string>Carlito</string><string>Liberation Sans</string></edit></match>'
        for part, other in CLOSEST.items()
    )
    # The office asks for a font for Hindi whenever it sets Arabic or Hebrew: "©" would leave a hole there, and words would be boxes.
    any_script = '<match><test name="lang" compare="contains"><string>hi</string></test><edit name="lang" mode="delete_all"/></match>'
    # It asks for emoji wherever a font lacks these signs: another hole.
    signs = ''.join(
        f'<match><test name="charset" compare="contains"><charset><int>{ord(sign)}</int></charset></test><edit name="lang" mode="delete_all"/></match>'
        for sign in '↔↕▪▫'
    )
    heavy = ''.join(
        f'<match><test name="family" qual="first" compare="contains"><string>{part}</string></test><edit name="weight"><const>bold</const></edit></match>' for part in HEAVY
    )
    # The office asks for Asian letters in their language, and for Latin ones in another.
    latin = ''.join(f'<test name="lang" qual="first" compare="not_contains"><string>{language}</string></test>' for language in ('ja', 'ko', 'zh'))
    asian = ''.join(
        f'<match>{letters}<test name="family" qual="first" compare="{how}"><string>{name}</string></test>'
        f'<edit name="family" mode="append" binding="same"><string>{other}</string></edit></match>'
        for letters, how, names, other in (
            *((latin, 'contains', (name, *others), f'Wide as {name}') for name, others in ONLY_LATIN.items()),
            ('', 'contains', WITH_SERIFS, 'serif'),
            (latin, 'eq', HALF_WIDE, 'Noto Sans Mono CJK SC'),
            (latin, 'contains', ('Meiryo', 'メイリオ'), 'Wide as Meiryo UI'),  # All but its Japanese letters are as wide.
        )
        for name in names
    )
    narrower = (
        f'<match><test name="family" qual="not_first"><string>{usual} {kind}</string></test>'
        f'<edit name="family" mode="prepend"><string>Liberation {kind}</string></edit></match>'
        for usual in ('DejaVu', 'Noto')
        for kind in ('Sans', 'Serif')
    )
    more = (
        f'<match><test name="family"><string>{usual}</string></test><edit name="family" mode="append" binding="same"><string>Wide as {other}</string></edit></match>'
        for usual, other in MORE_LETTERS.items()
    )
    return any_script + signs + heavy + ''.join(closest) + asian, ''.join((*narrower, *more))
