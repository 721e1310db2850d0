"""Shows what was written by hand: the office can't read it."""

from xml.etree.ElementTree import Element

from elements import find, links_of, parse

WHITE = '<a:duotone><a:srgbClr val="FFFFFF"/><a:srgbClr val="FFFFFF"/></a:duotone>'


def keep_handwriting(slide, name, package):
    """Whether there was some. PowerPoint's own picture of it follows. That of a marker would cover the words below. What was
    painted over in white would have grey edges in a PDF: the picture is black where it is clear."""
    written = [either for either in slide.iter('mc:AlternateContent') if find(either, 'mc:Choice', 'p:contentPart') is not None]
    links = links_of(package, name) if written else {}
    for either in written:
        strokes = package.read(links[find(either, 'mc:Choice', 'p:contentPart').get('r:id')])
        for picture in either.iter('a:blip'):
            if b'"maskPen"' in strokes:
                picture.insert(0, Element('a:alphaModFix', amt='50000'))
            if b'"#FFFFFF"' in strokes:
                picture.insert(0, parse(WHITE))
        either.remove(find(either, 'mc:Choice'))
    return len(written) > 0
