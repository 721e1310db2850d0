#pragma once

/**
 * Every picture of the studio travels through here: from a decoder, a painted page, a capture or a still to the mixer, to
 * windows, pages and encoders, in whatever processes they run. One pixel format: BGRA, 8 bit, rows top down, alpha
 * premultiplied. Nobody ever waits for anybody: a producer without a free slot drops its picture, a reader without a new
 * picture keeps the one it has, and what a killed process held comes back.
 *
 * To be a provider:
 *
 *     FrameProvider provider;
 *     sendToConsumers(provider.handle());
 *     if (FrameDraft draft = provider.begin(1920, 1080)) {        // none: all slots are held, drop this picture
 *       paint(draft.pixels(), draft.stride());
 *       provider.publish(std::move(draft), {.opaque = true});
 *     }
 *     provider.repeat();                                          // the same picture once more, for consumers with a rate
 *
 * To be a consumer:
 *
 *     FrameReader reader(handle);                                 // the provider need not be there yet
 *     if (FrameLease picture = reader.newest(lastGeneration)) {   // none: nothing newer
 *       use(picture.pixels(), picture.stride());                  // constant until the lease ends
 *       lastGeneration = picture.generation();
 *     }
 *
 * `reader.acquire(last, behind)` gives every picture in order as long as the consumer keeps up, `reader.wait` sleeps until
 * there is one. A handle given out before its provider exists is a `randomName()` that the producer's side later binds with
 * `linkProvider`. When a child process has ended, `Run::current().reclaim(kAllMembers)` takes its memory back at once.
 */
#include "clock.h"
#include "frame-lease.h"
#include "frame-provider.h"
#include "frame-reader.h"
#include "run.h"
