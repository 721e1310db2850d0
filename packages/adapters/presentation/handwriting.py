"""Shows what was written by hand: the office can't read it."""

from xml.etree.ElementTree import Element

from elements import find, links_of


def keep_handwriting(slide, name, package):
    """Whether there was some. PowerPoint's own picture of it follows. That of a marker would cover the words below."""
    written = [either for either in slide.iter('mc:AlternateContent') if find(either, 'mc:Choice', 'p:contentPart') is not None]
    links = links_of(package, name) if written else {}
    for either in written:
        strokes = find(either, 'mc:Choice', 'p:contentPart').get('r:id')
        if b'"maskPen"' in package.read(links[strokes]):
            for picture in either.iter('a:blip'):
                picture.insert(0, Element('a:alphaModFix', amt='50000'))
        either.remove(find(either, 'mc:Choice'))
    return len(written) > 0
